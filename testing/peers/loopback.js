// Loaded before a peer's own code: whatever port it wants, it gets a free one on this machine, and tells which.
import net from "node:net";

const listen = net.Server.prototype.listen;
net.Server.prototype.listen = function (...given) {
  this.once("listening", () => process.stdout.write(`port ${this.address().port}\n`));
  return listen.call(this, 0, "127.0.0.1", given.find((each) => typeof each === "function"));
};
// Nor does it outlive a test that was killed.
process.stdin.on("end", () => process.exit()).resume();
