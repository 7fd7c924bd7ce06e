// One request to the maker's API, in two formats and three languages.
import { addresses } from "@/lib/addresses";

export type Format = "openai" | "anthropic";
export type Language = "python" | "typescript" | "bash";

export const API_HOST = new URL(addresses.publicApi).host;

const BASE = addresses.publicApi.replace(/\/v1$/, "");
const HAIKU = '"Write a haiku about the sea."';

// The model's name is the cloud's word, and this is pasted into a shell.
const inSingleQuotes = (text: string) => text.replaceAll("'", "'\\''");

/** `model` comes with its quotes. */
const EXAMPLES: Record<Format, Record<Language, (model: string) => string>> = {
  openai: {
    python: (model) => `import os
from openai import OpenAI

client = OpenAI(
    base_url="${BASE}/v1",
    api_key=os.environ["ORVANTA_API_KEY"],
)

completion = client.chat.completions.create(
    model=${model},
    messages=[{"role": "user", "content": ${HAIKU}}],
)
print(completion.choices[0].message.content)`,

    typescript: (model) => `import OpenAI from "openai";

const client = new OpenAI({
  baseURL: "${BASE}/v1",
  apiKey: process.env.ORVANTA_API_KEY,
});

const completion = await client.chat.completions.create({
  model: ${model},
  messages: [{ role: "user", content: ${HAIKU} }],
});
console.log(completion.choices[0].message.content);`,

    bash: (model) => `curl ${BASE}/v1/chat/completions \\
  -H "Authorization: Bearer $ORVANTA_API_KEY" \\
  -H "Content-Type: application/json" \\
  -d '{
    "model": ${inSingleQuotes(model)},
    "messages": [{"role": "user", "content": ${HAIKU}}]
  }'`,
  },

  anthropic: {
    python: (model) => `import os
from anthropic import Anthropic

client = Anthropic(
    base_url="${BASE}",
    api_key=os.environ["ORVANTA_API_KEY"],
)

message = client.messages.create(
    model=${model},
    max_tokens=1024,
    messages=[{"role": "user", "content": ${HAIKU}}],
)
print(message.content[0].text)`,

    typescript: (model) => `import Anthropic from "@anthropic-ai/sdk";

const client = new Anthropic({
  baseURL: "${BASE}",
  apiKey: process.env.ORVANTA_API_KEY,
});

const message = await client.messages.create({
  model: ${model},
  max_tokens: 1024,
  messages: [{ role: "user", content: ${HAIKU} }],
});
const [block] = message.content;
console.log(block.type === "text" ? block.text : "");`,

    bash: (model) => `curl ${BASE}/v1/messages \\
  -H "x-api-key: $ORVANTA_API_KEY" \\
  -H "Content-Type: application/json" \\
  -d '{
    "model": ${inSingleQuotes(model)},
    "max_tokens": 1024,
    "messages": [{"role": "user", "content": ${HAIKU}}]
  }'`,
  },
};

export const exampleOf = (format: Format, language: Language, model = "<model>") =>
  EXAMPLES[format][language](JSON.stringify(model));
