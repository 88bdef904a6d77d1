/** Keeps keys, tokens, prompts and what the user said out of the diagnostic log. */

const hidden = '[REDACTED]';
/**
 * Must match the whole key: accessToken is hidden, but tokens, a mere count, is kept.
 */
const secretName = /^(?:apikey|authorization|x-api-key|prompt|messages|content|reply|.*token)$/is;

export function redactLogValue(value: unknown, key = ''): unknown {
  // The key decides before the value is looked at, so a whole object under content disappears.
  if (secretName.test(key)) return hidden;
  if (typeof value === 'string') return scrubSecrets(value);
  if (typeof value !== 'object' || value === null) return value;
  // Message and stack of an error are not enumerable and would be lost below.
  if (value instanceof Error) {
    const { name, message, stack = '' } = value;
    return { name, message: scrubSecrets(message), stack: scrubSecrets(stack) };
  }
  if (Array.isArray(value)) return value.map((element) => redactLogValue(element));
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, redactLogValue(inner, name)]));
}

/**
 * For secrets inside running text, where no key gives them away.
 */
export function scrubSecrets(text: string): string {
  return text
    .replace(/Bearer\s+[\w.~+/=-]+/gi, `Bearer ${hidden}`)
    .replace(/\bsk-[\w-]{8,}/g, `sk-${hidden}`)
    .replace(/([?&](?:api[_-]?key|(?:access[_-]?)?token)=)[^&#\s]*/gi, `$1${hidden}`)
    .replace(/("?(?:apiKey|authorization|x-api-key)"?\s*[:=]\s*")[^"]*"/gi, `$1${hidden}"`);
}
