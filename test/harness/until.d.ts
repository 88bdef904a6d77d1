/** Asks again and again until there is an answer. The error says what was waited for. */
export declare function until<Answer>(
  what: string,
  ask: () => Promise<Answer | null | undefined | false> | Answer | null | undefined | false,
  patience?: number,
): Promise<Answer>;
