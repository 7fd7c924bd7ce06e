// Audio and video.

const lengthOf = (media) => (Number.isFinite(media.duration) ? media.duration : 0);

function skipControl() {
  const said = (element) => tidy(element.innerText || attribute(element, "aria-label"));
  const control = queryAll("button, [role=button], [class*=skip i]").find(
    (each) => /^skip( ads?)?\W*$/i.test(said(each)) && isVisible(each),
  );
  return control ? said(control) : "";
}

function mediaElements() {
  const advertisement = "[class*=ad-showing], [class*=ad-interrupting], [class*=ads-playing], [data-ad-playing=true]";
  return matching("video, audio")
    .slice(0, 100)
    .map((media) => {
      const ad = Boolean(closest(media, advertisement));
      return {
        selector: selectorOf(media, []),
        kind: media.localName,
        src: cut(media.currentSrc || media.src, 200),
        duration: lengthOf(media),
        currentTime: media.currentTime,
        paused: media.paused,
        muted: media.muted,
        volume: media.volume,
        ready: media.readyState >= 2,
        ad,
        skip: ad ? skipControl() : "",
      };
    });
}

async function controlMedia({ selector, action, value }) {
  const media = queryAll(selector).find((each) => each instanceof HTMLMediaElement);
  if (!media) return null;
  if (action === "play") {
    // Without data it would neither play nor fail.
    const refused = await Promise.race([media.play(), pause(5000)]).catch((error) => error.name);
    if (refused) return { refused };
  }
  if (action === "pause") media.pause();
  if (action === "seek") media.currentTime = value;
  if (action === "mute" || action === "unmute") media.muted = action === "mute";
  if (action === "volume") media.volume = Math.min(1, Math.max(0, value));
  return { paused: media.paused, currentTime: media.currentTime, duration: lengthOf(media), muted: media.muted };
}
