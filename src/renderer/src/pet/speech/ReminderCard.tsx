import type { Language } from '../../../../shared/values.ts';
import { ReminderProposalCard } from '../../kit/reminders/ReminderProposalCard.tsx';
import type { ReminderProposalFlow } from '../../kit/reminders/reminderProposalFlow.ts';

interface ReminderCardProps {
  flow: ReminderProposalFlow;
  language: Language;
  /** Cannot be seen, but keeps the focus and what is typed. */
  isBehind: boolean;
}

/** Beside the pet, while a reminder waits to be confirmed, and when it is saved. */
export function ReminderCard({ flow, language, isBehind }: ReminderCardProps) {
  return (
    <div className="pet-reminder-card" data-is-behind={isBehind}>
      <ReminderProposalCard
        {...flow.state}
        language={language}
        onUpdate={flow.update}
        onConfirm={flow.confirm}
        onSendAsChat={flow.sendAsChat}
        onDiscard={flow.discard}
        onCloseCreated={flow.closeCreated}
      />
    </div>
  );
}
