import type {
  ReminderBypassGrant,
  ReminderInterpretation,
  ReminderProposal,
  ReminderProposalFields,
} from '../../shared/reminders.ts';
import type { ReminderOwner } from '../ports/table.ts';

const capacity = 64;

type Understood = Exclude<ReminderInterpretation, { kind: 'no_match' }>;

interface Proposed {
  owner: ReminderOwner;
  /** As it was first typed. */
  originalText: string;
  createdAt: string;
  interpretation: Understood;
  /** It is being stored. */
  isBusy: boolean;
}

interface Grant {
  owner: ReminderOwner;
  text: string;
  expiresAt: string;
}

/** The fields that both kinds of interpretation have. */
export function headOf(
  interpretation: Understood,
): Pick<ReminderProposal, 'proposalId' | 'revision' | 'expiresAt'> & Pick<ReminderProposalFields, 'locale'> {
  if (interpretation.kind === 'proposal') return interpretation.proposal;
  return { ...interpretation, locale: interpretation.fields.locale };
}

/** Proposals that wait for the user's confirmation. They expire after ten minutes and are never saved. */
export class ReminderProposals {
  readonly #proposals = new Map<string, Proposed>();
  readonly #grants = new Map<string, Grant>();

  add(proposed: Proposed): void {
    makeRoom(this.#proposals);
    this.#proposals.set(headOf(proposed.interpretation).proposalId, proposed);
  }

  get(proposalId: string): Proposed | undefined {
    return this.#proposals.get(proposalId);
  }

  delete(proposalId: string): void {
    this.#proposals.delete(proposalId);
  }

  /** Allows the text to be sent as a chat message once, in place of the proposal. */
  grant(proposed: Proposed, token: string): ReminderBypassGrant {
    const { owner, originalText: text } = proposed;
    const { proposalId, expiresAt } = headOf(proposed.interpretation);
    this.delete(proposalId);
    makeRoom(this.#grants);
    this.#grants.set(token, { owner, text, expiresAt });
    return { token, text, expiresAt };
  }

  /** A token is used up also when it is refused. */
  redeem(token: string, owner: ReminderOwner, text: string): boolean {
    const grant = this.#grants.get(token);
    this.#grants.delete(token);
    return grant?.owner === owner && grant.text === text;
  }

  prune(now: string): void {
    for (const [id, { interpretation, isBusy }] of this.#proposals) {
      if (!isBusy && headOf(interpretation).expiresAt <= now) this.#proposals.delete(id);
    }
    for (const [token, { expiresAt }] of this.#grants) if (expiresAt <= now) this.#grants.delete(token);
  }

  clear(): void {
    this.#proposals.clear();
    this.#grants.clear();
  }
}

/** Removes the oldest entries until there is room for one more. */
function makeRoom(map: Map<string, unknown>): void {
  for (const key of map.keys()) {
    if (map.size < capacity) return;
    map.delete(key);
  }
}
