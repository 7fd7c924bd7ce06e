/** A cloud's refusal ends in the JSON that it sent; the person needs only its words. */
export function failureText(text: string): string {
  const start = text.indexOf(": {");
  if (start < 0) return text;
  try {
    const body = JSON.parse(text.slice(start + 1));
    const words = [body.error?.message, body.error, body.message].find((value) => value && typeof value === "string");
    return words ? `${text.slice(0, start)}: ${words}` : text;
  } catch {
    return text;
  }
}
