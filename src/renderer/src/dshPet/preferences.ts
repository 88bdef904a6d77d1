/**
 * Stores the user's choices for the pet as separate strings and reads them back as typed values
 * with defaults. Reads and writes go through Memory, which turns a refused storage into null or
 * into no write, so a missing entry and a refusal both lead to the default.
 */
export const activityLevels = ['quiet', 'standard', 'lively'] as const;
export type ActivityLevel = (typeof activityLevels)[number];

export interface Preferences {
  hidden: boolean;
  level: ActivityLevel;
  background: boolean;
  localInteraction: boolean;
  crossActions: boolean;
}

const keys: Readonly<Record<keyof Preferences, string>> = {
  hidden: 'vantrel-pal:web-pet-hidden:v1',
  level: 'vantrel-pal:web-pet-activity-level:v1',
  background: 'vantrel-pal:web-pet-background-badge:v1',
  localInteraction: 'vantrel-pal:web-pet-local-interaction:v1',
  crossActions: 'vantrel-pal:web-pet-cross-actions:v1',
};

/** The page's local storage. Browsers may refuse it: then choices last until the page is closed. */
export class Memory {
  /**
   * A function, because merely reaching for the storage can throw; calling it inside each try
   * block catches that too.
   */
  readonly #storage: () => Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

  constructor(storage: () => Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>) {
    this.#storage = storage;
  }

  read(key: string): string | null {
    try {
      return this.#storage().getItem(key);
    } catch {
      return null;
    }
  }

  write(key: string, value: string | null): void {
    try {
      if (value === null) this.#storage().removeItem(key);
      else this.#storage().setItem(key, value);
    } catch {
      // The choice holds until the page is closed.
    }
  }
}

export function readPreferences(memory: Memory): Preferences {
  const isOn = (name: keyof Preferences, otherwise: boolean) => {
    const stored = memory.read(keys[name]);
    // Only the exact text 'true' counts as on, so a stored 'yes' reads as false even where the
    // default is true.
    return stored === null ? otherwise : stored === 'true';
  };
  const level = memory.read(keys.level);
  return {
    hidden: isOn('hidden', false),
    level: activityLevels.find((known) => known === level) ?? 'standard',
    background: isOn('background', true),
    localInteraction: isOn('localInteraction', true),
    crossActions: isOn('crossActions', true),
  };
}

export function storePreferences(memory: Memory, changes: Partial<Preferences>): void {
  // String turns true into 'true', the form that isOn expects, and entries left out of the changes
  // keep their stored value.
  for (const [name, value] of Object.entries(changes)) memory.write(keys[name as keyof Preferences], String(value));
}
