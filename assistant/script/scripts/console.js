// Sets up the console, and gives the functions that tell how an evaluation ended. Written as a script because an
// interruption passes through these catches, while one on the host's side would swallow it.
(limit => {
    const text = String;
    let logged = "";

    function plain(value) {
        try {
            return text(value);
        } catch {
            return "[object Object]";  // it has no prototype, or its toString throws
        }
    }

    function format(value) {
        try {
            if (typeof value === "object") return plain(JSON.stringify(value) ?? value);
        } catch {
            // It refers to itself, or holds a BigInt.
        }
        return plain(value);
    }

    function log(...values) {
        if (logged.length <= limit) logged += values.map(format).join(" ") + "\n";
    }
    globalThis.console = { log, info: log, warn: log, error: log, debug: log };

    return {
        begin() { logged = ""; },
        thrown: plain,
        result(value) {
            const shown = format(value);
            return logged + "=> " + shown;
        },
    };
})
