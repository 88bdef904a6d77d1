import type { AgentNoticeSource } from './agentNotices.ts';

const maxSessionAliases = 128;

/** Sessions have no names that mean anything to a user, so each gets a letter for as long as the page lives. */
export class AgentSessionAliases {
  readonly #aliases = new Map<string, string>();
  #nextOrdinal = 1;

  labelFor({ runtime, source, session }: AgentNoticeSource): string | null {
    if (!source || !session) return null;
    const key = `${runtime}:${source.instanceId}:${session.sessionId}`;
    const known = this.#aliases.get(key);
    if (known) return known;
    const [oldest] = this.#aliases.keys();
    if (this.#aliases.size >= maxSessionAliases) this.#aliases.delete(oldest!);
    const label = ordinalLabel(this.#nextOrdinal);
    this.#nextOrdinal += 1;
    this.#aliases.set(key, label);
    return label;
  }
}

/** A to Z, then AA, AB and so on. */
export function ordinalLabel(ordinal: number): string {
  const letter = String.fromCharCode(65 + ((ordinal - 1) % 26));
  const before = Math.floor((ordinal - 1) / 26);
  return before > 0 ? ordinalLabel(before) + letter : letter;
}
