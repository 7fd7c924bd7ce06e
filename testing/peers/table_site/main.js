// The site as a program. By hand: node testing/peers/table_site/main.js
import { tableSite } from "./site.js";

const server = tableSite().listen(0, "127.0.0.1", () => console.log(`http://127.0.0.1:${server.address().port}`));
