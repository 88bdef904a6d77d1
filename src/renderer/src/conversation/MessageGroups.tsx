import { memo } from 'react';
import type { ConversationMessage } from '../../../shared/conversation.ts';
import type { CharacterId } from '../../../shared/values.ts';
import { MessageEntry } from './MessageEntry.tsx';

const groupSize = 100;

interface MessageGroupsProps {
  messages: readonly ConversationMessage[];
  seat: ConversationMessage | undefined;
  characterId: CharacterId;
}

/** All messages but the newest, in memoized groups: a change in a long conversation renders only its own group. */
export const MessageGroups = memo(function MessageGroups({ messages, seat, characterId }: MessageGroupsProps) {
  const groups = new Map<number, ConversationMessage[]>();
  for (const message of messages.slice(0, -1)) {
    const number = Math.floor(message.ordinal / groupSize);
    const group = groups.get(number);
    if (group) group.push(message);
    else groups.set(number, [message]);
  }
  return [...groups].map(([number, group]) => (
    <MessageGroup
      key={number}
      messages={group}
      seat={seat && group.includes(seat) ? seat : undefined}
      characterId={characterId}
    />
  ));
});

const MessageGroup = memo(
  ({ messages, seat, characterId }: MessageGroupsProps) => (
    <div>
      {messages.map((message) => (
        <MessageEntry key={message.id} message={message} sitter={message === seat ? characterId : undefined} />
      ))}
    </div>
  ),
  (before, now) =>
    before.seat === now.seat &&
    before.characterId === now.characterId &&
    before.messages.length === now.messages.length &&
    before.messages.every((message, index) => message === now.messages[index]),
);
