/*
 * Checks which topic a question leads to, and that matching stays fast on very long input.
 */
import { expect, test } from 'vitest';
import { detectHelpTopic } from './helpTopics.ts';

// Some rows are near misses: "secret" with "store" gives nothing, because that phrase wants
// "stored". The two rows with a line break show the difference between the languages: a Chinese
// phrase ends with its line, an English one may run across it.
test.each([
  ['我的聊天记录保存在哪里', 'conversation-history'],
  ['我想导出对话', 'conversation-history'],
  ['How do I export my chat history?', 'conversation-history'],
  ['Where are my API keys stored?', 'api-key-security'],
  ['my apikey may have leaked', 'api-key-security'],
  ['where are my api-keys kept', 'api-key-security'],
  ['A secret about the new store', undefined],
  ['API Key 会不会发给别人', 'api-key-security'],
  ['客服在吗？\n发一下二维码', undefined],
  ['客服有没有二维码', 'customer-support'],
  ['I want to talk to a human', 'customer-support'],
  ['How do I paste my API key?', 'model-setup'],
  ["The model won't work", 'model-setup'],
  ['选哪家 Provider 好', 'model-setup'],
  ["How can I change\nmy pet's name", 'pet-customization'],
  ['能改一下你的名字吗', 'pet-customization'],
  ['怎么修改明天的个人提醒', 'personal-reminders'],
  ['How do I cancel a reminder?', 'personal-reminders'],
  ['关闭日常提醒', 'daily-routines'],
  ['please stop checking in', 'daily-routines'],
  ['Where can I find the diagnostic logs', 'updates-diagnostics'],
  ['怎么移动你', 'pet-interaction'],
  ['minimize the window', 'pet-interaction'],
  ['what can you do', 'getting-started'],
  ['梵特尔有什么功能', 'getting-started'],
  ['The capability of this cat', undefined],
  ['Tell me a story about the tide', undefined],
  ['今天好累', undefined],
  ['   ', undefined],
])('%s', (question, topic) => {
  expect(detectHelpTopic(question)).toBe(topic);
});

test('a long text does not keep the pet thinking', () => {
  // About 32,000 characters each, repeating the beginnings of phrases that never complete, which
  // is where a backtracking pattern would take longest.
  const longest = ['key '.repeat(8000), '对话'.repeat(16_000), 'model which '.repeat(2600), 'x'.repeat(32_000)];
  const begun = process.threadCpuUsage();
  for (const text of longest) detectHelpTopic(text);
  // Thread CPU time comes in microseconds, so all four texts together get 200 milliseconds.
  expect(process.threadCpuUsage(begun).user / 1000).toBeLessThan(200);
});
