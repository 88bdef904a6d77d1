import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { agentSurfaces } from '../../../../shared/agentRuntime.ts';
import { AgentStatusPanel } from './AgentStatusPanel.tsx';

const count = (markup: string, part: string) => markup.split(part).length - 1;

test.each([
  [0, { icons: 0, chips: 0, listed: 0 }],
  [1, { icons: 1, chips: 1, listed: 0 }],
  [2, { icons: 4, chips: 2, listed: 2 }],
  [5, { icons: 6, chips: 3, listed: 4 }],
])('news of %i agents fit above the words', (number, shown) => {
  const sources = agentSurfaces.slice(0, number).map((surface, index) => ({
    id: surface,
    runtime: 'codex' as const,
    surface,
    confidence: 'verified' as const,
    label: surface,
    sessionLabel: index ? 'Session B' : null,
  }));
  const markup = renderToStaticMarkup(
    <AgentStatusPanel
      presentation={{ tone: 'ready', sources, statusLabel: 'Done', groupLabel: `${number} sources` }}
    />,
  );
  expect({
    icons: count(markup, '<svg'),
    chips: count(markup, 'class="agent-status-source is-codex"'),
    listed: count(markup, '<li'),
  }).toEqual(shown);
  expect(markup.includes(`<strong>${number} sources`)).toBe(number > 1);
  expect(markup.includes('+2</li>')).toBe(number === 5);
  expect(count(markup, 'Session B')).toBe(Math.max(0, shown.chips - 1));
});
