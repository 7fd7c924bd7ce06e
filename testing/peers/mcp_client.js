// node mcp_client.js PROGRAM CALL…: the protocol's own client against `PROGRAM mcp`. A call is
// {"name": …, "arguments": …}. Prints a line for the server, one for its tools, and one for each call.
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";

const [command, ...calls] = process.argv.slice(2);
const client = new Client({ name: "peer", version: "1" });
client.onerror = (error) => console.log(`client error: ${error.message}`);
await client.connect(new StdioClientTransport({ command, args: ["mcp"], env: process.env }));
await client.ping();

console.log(client.getServerVersion().name);
console.log((await client.listTools()).tools.map((tool) => tool.name).join(" "));
const told = (result) => `${result.isError ? "failed" : "ok"} ${JSON.stringify(result.content[0].text)}`;
const answers = calls.map((call) => client.callTool(JSON.parse(call)).then(told, (error) => error.message));
for (const answer of await Promise.all(answers)) console.log(answer);
await client.close();
