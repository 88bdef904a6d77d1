import type { Language } from '../../../../shared/values.ts';
import { ReminderProposalCard } from '../../kit/reminders/ReminderProposalCard.tsx';
import type { ReminderProposalFlow } from '../../kit/reminders/reminderProposalFlow.ts';

/** Beside the pet, while a reminder waits to be confirmed. */
export function ReminderCard({ flow, language }: { flow: ReminderProposalFlow; language: Language }) {
  if (!flow.isOpen) return null;
  return (
    <div className="pet-reminder-card">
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
