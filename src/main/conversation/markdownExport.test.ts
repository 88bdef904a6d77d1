/*
 * Checks the Markdown export against the in-memory repository, so that the whole path from a
 * stored turn to the finished text runs without a disk. The first two tests compare exported text
 * for readable and unreadable records, and the table at the end exercises the file name rules
 * alone.
 */
import { expect, test } from 'vitest';
import { buildMarkdownExport, sanitizeExportFileName } from './markdownExport.ts';
import { MemoryConversationRepository } from './memoryConversationRepository.ts';
import { companionLine, turn } from './sampleTurns.fixture.ts';

test('a conversation reads like a conversation', () => {
  const repository = new MemoryConversationRepository();
  const first = turn('c', 1, 1_000, { newConversation: { title: ' Plan: Q1/Q2 <draft> ', createdAt: 0 } });
  // Two lines of text, to show that the quote mark is repeated on the second one.
  first.user.sourceContext = { ...companionLine, text: 'Tea?\nOr coffee?' };
  repository.appendTurn(first);
  expect(buildMarkdownExport(repository, 'c', 'en', 5_000)).toEqual({
    title: 'Plan: Q1/Q2 <draft>',
    suggestedFileName: 'Plan_ Q1_Q2 _draft_.md',
    markdown: `# Plan: Q1/Q2 <draft>

> Exported at: 1970-01-01T00:00:05.000Z

## You · 1970-01-01T00:00:01.000Z

> **Replying to proactive content**
> Tea?
> Or coffee?

Question 1

## Vantrel · 1970-01-01T00:00:01.000Z

(Empty message)
`,
  });
  expect(() => buildMarkdownExport(repository, 'd', 'en', 0)).toThrow('not-found');
});

test('what cannot be read says so', () => {
  const repository = new MemoryConversationRepository();
  repository.appendTurn(turn('c', 1, 0));
  const conversation = repository.getConversation('c')!;
  // The memory repository marks what it stores as readable, so damaged records are made by
  // replacing its methods on this one instance.
  repository.getConversation = () => ({ ...conversation, title: null, titleUnreadable: true });
  const [question, reply] = repository.getMessages({ conversationId: 'c' }).items;
  const unreadable = { content: null, contentUnreadable: true, sourceContextUnreadable: true };
  repository.getMessages = () => ({ items: [{ ...question!, ...unreadable }, reply!], nextBeforeOrdinal: null });
  const { markdown, suggestedFileName } = buildMarkdownExport(repository, 'c', 'zh', 0);
  expect(suggestedFileName).toBe('无法读取标题的对话.md');
  // The leading Z ends the time in the user's heading, so the note about the context must come
  // directly below it.
  expect(markdown).toContain('Z\n\n> 关联的主动内容无法读取\n\n此消息无法读取\n\n## 梵特尔');
});

// The emoji takes two UTF-16 units. After 79 letters it would straddle the limit of 80 and is
// dropped whole; after 78 it just fits.
test.each([
  ['ＡＢＣ', 'ABC'],
  ['a\u0000b\\c|d', 'a_b_c_d'],
  [' . . ', 'vantrel-conversation'],
  [`${'x'.repeat(79)}🌱`, 'x'.repeat(79)],
  [`${'x'.repeat(78)}🌱y`, `${'x'.repeat(78)}🌱`],
  [`${'x'.repeat(78)}. and more`, 'x'.repeat(78)],
])('%j becomes a file name', (title, name) => {
  expect(sanitizeExportFileName(title)).toBe(name);
});
