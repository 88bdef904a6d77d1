/*
 * Turns a stored conversation into Markdown with a title and a suggested file name, and writes
 * text to disk by way of a temporary file. The resolved title serves twice, as the heading and,
 * after sanitizing, as the file name. Building an export only reads from the repository and
 * touches no disk. The writer takes any path and text, so the two halves can be used apart.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import type { Language } from '../../shared/values.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import {
  type ConversationRepository,
  ConversationRepositoryError,
  type StoredConversation,
  type StoredMessage,
} from './conversationRepository.ts';
import { readAllMessages } from './copyConversation.ts';

const labels = {
  zh: {
    exportedAt: '导出时间',
    user: '你',
    assistant: '梵特尔',
    unreadable: '此消息无法读取',
    sourceContext: '回应主动互动',
    sourceContextUnreadable: '关联的主动内容无法读取',
    empty: '（空消息）',
    unreadableTitle: '无法读取标题的对话',
    untitled: '未命名对话',
  },
  en: {
    exportedAt: 'Exported at',
    user: 'You',
    assistant: 'Vantrel',
    unreadable: 'This message could not be read',
    sourceContext: 'Replying to proactive content',
    sourceContextUnreadable: 'The related proactive content could not be read',
    empty: '(Empty message)',
    unreadableTitle: 'Conversation with unreadable title',
    untitled: 'Untitled conversation',
  },
};

type Labels = (typeof labels)[Language];

export interface MarkdownExport {
  title: string;
  suggestedFileName: string;
  markdown: string;
}

/** The only way in which a conversation leaves the history as plain text. */
export function buildMarkdownExport(
  repository: ConversationRepository,
  conversationId: string,
  language: Language,
  now: number,
): MarkdownExport {
  const conversation = repository.getConversation(conversationId);
  if (!conversation) throw new ConversationRepositoryError('not-found');
  const label = labels[language];
  const title = resolveExportTitle(conversation, label);
  // Blank lines between the parts keep Markdown from running a heading, a quote and a message
  // together into one paragraph.
  const markdown = [
    `# ${title}`,
    `> ${label.exportedAt}: ${new Date(now).toISOString()}`,
    ...readAllMessages(repository, conversationId).map((message) => writeMessage(message, label)),
  ].join('\n\n');
  return { title, suggestedFileName: `${sanitizeExportFileName(title)}.md`, markdown: `${markdown}\n` };
}

/**
 * A null title means that it could not be read, while one of nothing but white space counts as
 * missing. The two cases get different labels.
 */
const resolveExportTitle = ({ title }: StoredConversation, label: Labels) =>
  title === null ? label.unreadableTitle : title.trim() || label.untitled;

function writeMessage(message: StoredMessage, label: Labels): string {
  const speaker = message.role === 'user' ? label.user : label.assistant;
  const paragraphs = [`## ${speaker} · ${new Date(message.createdAt).toISOString()}`];
  // The unreadable mark is checked first, so a context that is marked so is never quoted, whatever
  // its field holds.
  if (message.sourceContextUnreadable) paragraphs.push(`> ${label.sourceContextUnreadable}`);
  else if (message.sourceContext) {
    // Each line break inside the text gets its own quote mark, otherwise later lines could fall
    // out of the quote: "Tea?\nOr coffee?" becomes "> Tea?\n> Or coffee?".
    paragraphs.push(`> **${label.sourceContext}**\n> ${message.sourceContext.text.replaceAll('\n', '\n> ')}`);
  }
  // Null stands for content that could not be read and an empty string for a message without text,
  // so the null check has to come before the fallback for empty text.
  paragraphs.push(message.content === null ? label.unreadable : message.content || label.empty);
  return paragraphs.join('\n\n');
}

/**
 * Counted in UTF-16 units, as slice does, and without the ".md" that is added afterwards.
 */
const maxFileNameUnits = 80;

/** A name that every file system takes. */
export function sanitizeExportFileName(title: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system wants them in a name
  const name = title.normalize('NFKC').replace(/[\u0000-\u001f<>:"/\\|?*]/g, '_');
  // Normalizing comes before the replacement because it can produce forbidden characters, such as
  // ":" from its full-width form. Trimming is repeated after the cut, which can expose a new dot
  // or space: 78 letters and ". and more" are cut to 80 units and end as the 78 letters. If
  // nothing is left, the fixed name is used.
  return trimEnd(cut(trimEnd(name))) || 'vantrel-conversation';
}

const trimEnd = (name: string) => name.replace(/[.\s]+$/, '');

/** Does not cut a surrogate pair in two. */
function cut(name: string): string {
  // Looks at the two units on either side of the limit, at index 79 and 80. If they form one pair,
  // the cut moves back to 79 units.
  const isSplit = /^[\ud800-\udbff][\udc00-\udfff]/.test(name.slice(maxFileNameUnits - 1, maxFileNameUnits + 1));
  return name.slice(0, isSplit ? maxFileNameUnits - 1 : maxFileNameUnits);
}

/** `onLateFailure` is called with an error that comes when the file is already in place. */
export function writePrivateFileAtomic(path: string, text: string, onLateFailure: (error: unknown) => void): void {
  // Shortened, so that the id still fits into the longest name that file systems take.
  const name = basename(path).slice(0, 40);
  // The random id keeps two writes to the same path from sharing a temporary file. With 40 units
  // of the name, the id and the other characters it comes to at most 82 units.
  const temporary = join(dirname(path), `.${name}.${randomUUID()}.tmp`);
  writePrivateFile(path, text, { temporary, folder: 'leave', onLateFailure });
}
