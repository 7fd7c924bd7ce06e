// Finding servers and entries of the catalogue.
import type { CatalogEntry, Server, Topic } from "@/api/connections";

/** For when the server names none. */
export const TOPICS: Topic[] = [
  { label: "Productivity", terms: "notion,calendar,task,docs,todo" },
  { label: "Development", terms: "github,gitlab,code,deploy,ci" },
  { label: "Databases", terms: "postgres,mysql,mongo,database,redis,sql" },
  { label: "Communication", terms: "slack,email,discord,telegram,sms" },
  { label: "Design", terms: "figma,canva,design,image" },
  { label: "CRM & Sales", terms: "crm,salesforce,hubspot,leads" },
  { label: "Payments", terms: "stripe,paypal,payment,billing,invoice" },
  { label: "Web & Search", terms: "search,browser,scrape,crawl,fetch" },
  { label: "AI & Data", terms: "openai,huggingface,llm,vector,rag" },
  { label: "Cloud", terms: "aws,azure,cloudflare,kubernetes,docker" },
];

const holds = (fields: string[], text: string) =>
  fields.some((field) => field.toLowerCase().includes(text.trim().toLowerCase()));

function fits(fields: string[], topic?: Topic): boolean {
  if (!topic) return true;
  const words = `${topic.label},${topic.terms}`.split(/[,&\s]+/).filter((word) => word.length > 2);
  return words.some((word) => holds(fields, word));
}

/** On the page. */
export const entryHolds = ({ name, description, category, id }: CatalogEntry, search: string) =>
  holds([`${name} ${description} ${category} ${id}`], search);

/** In the panel. */
export const serverPasses = ({ name, target, transport }: Server, search: string, topic?: Topic) =>
  holds([name, target, transport], search) && fits([name, target], topic);

export const entryPasses = ({ name, description, category, id }: CatalogEntry, search: string, topic?: Topic) =>
  holds([name, description, category], search) && fits([name, description, category, id], topic);

/** In the order in which they first appear. */
export function byCategory(entries: CatalogEntry[]): [category: string, entries: CatalogEntry[]][] {
  const groups = new Map<string, CatalogEntry[]>();
  for (const entry of entries) {
    const category = entry.category || "Other";
    groups.set(category, [...(groups.get(category) ?? []), entry]);
  }
  return [...groups];
}
