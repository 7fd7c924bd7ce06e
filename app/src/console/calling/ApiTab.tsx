import { useState } from "react";
import { Badge, Banner, Card, CopyButton, ExternalLink, Section, Segmented, Select } from "@/kit";
import { addresses } from "@/lib/addresses";
import { Listing } from "@/markdown";
import { useModelStatus } from "@/models";
import { API_HOST, exampleOf, type Format, type Language } from "./examples";

const FORMATS = [
  { value: "openai", label: "OpenAI" },
  { value: "anthropic", label: "Anthropic" },
] as const;
const FORMAT_LINES: Record<Format, string> = {
  openai: "POST /v1/chat/completions. Works with the OpenAI SDKs: set the base URL and your Orvanta API key.",
  anthropic:
    "POST /v1/messages. Works with the Anthropic SDKs, for every model: set the base URL and your Orvanta API key.",
};
const LANGUAGES = [
  { value: "python", label: "Python" },
  { value: "typescript", label: "TypeScript" },
  { value: "bash", label: "curl" },
] as const;
const ENDPOINTS = [
  ["POST", "/v1/chat/completions", "Chat, in the OpenAI format"],
  ["POST", "/v1/messages", "Messages, in the Anthropic format"],
  ["GET", "/v1/models", "The models you can call"],
];

export function ApiTab() {
  const documentation = (
    <ExternalLink kind="quiet" size="small" href={addresses.documentation}>
      Full API documentation
    </ExternalLink>
  );
  return (
    <>
      <Section
        title="Use these models from your own code"
        hint="Call the Orvanta API with an API key. It works with the OpenAI and Anthropic SDKs, and usage is billed to your account."
      >
        <Card kind="padded" className="flex flex-wrap items-center gap-2">
          <code className="text-xs wrap-anywhere">{addresses.publicApi}</code>
          <CopyButton text={addresses.publicApi} label="Copy the base URL" />
          <ExternalLink kind="primary" href={addresses.apiKeys} className="ml-auto">
            Create an API key
          </ExternalLink>
        </Card>
      </Section>
      <Examples />
      <Section title={`Endpoints ${API_HOST}`} actions={documentation}>
        <Card>
          {ENDPOINTS.map(([method, path, purpose]) => (
            <div key={path} className="flex flex-wrap items-center gap-x-3 px-4 py-2.5">
              <Badge kind="fact" className="w-11 justify-center font-mono">
                {method}
              </Badge>
              <code className="flex-1 text-xs">{path}</code>
              <span className="text-soft">{purpose}</span>
            </div>
          ))}
        </Card>
      </Section>
    </>
  );
}

function Examples() {
  const { rows, isLoading } = useModelStatus();
  const [chosen, setChosen] = useState<string>();
  const [format, setFormat] = useState<Format>("openai");
  const [languages, setLanguages] = useState<Record<Format, Language>>({ openai: "python", anthropic: "python" });
  const model = (rows.find(({ id }) => id === chosen) ?? rows[0])?.id;
  const language = languages[format];
  return (
    <section aria-label="Examples" className="my-2">
      <div className="flex flex-wrap items-center gap-2">
        <Segmented<Format> label="Format" options={FORMATS} value={format} onChange={setFormat} />
        <Segmented<Language>
          label="Language"
          options={LANGUAGES}
          value={language}
          onChange={(language) => setLanguages({ ...languages, [format]: language })}
        />
        <span className="flex min-w-0 items-center gap-2 @3xl:ml-auto">
          <span aria-hidden className="shrink-0 text-xs text-faint">
            Show examples for
          </span>
          <Select
            label="Show examples for"
            align="end"
            options={rows.map(({ id }) => ({ value: id, label: id }))}
            value={model ?? (isLoading ? "Loading models…" : "No models available")}
            disabled={!model}
            onChange={setChosen}
            className="max-w-56! shrink"
          />
        </span>
      </div>
      <p className="mt-3 text-soft">{FORMAT_LINES[format]}</p>
      {!model && !isLoading && (
        <Banner tone="attention" className="mt-3">
          No Orvanta models are reachable right now. Once they are, the examples name a model you can call and run
          exactly as shown.
        </Banner>
      )}
      <Listing
        key={format + language}
        code={exampleOf(format, language, model)}
        language={language}
        copyLabel="Copy this example"
      />
      <p className="text-xs text-faint">
        Set <code>ORVANTA_API_KEY</code> to your API key first. Keep it in an environment variable or a secret store,
        never in code.
      </p>
    </section>
  );
}
