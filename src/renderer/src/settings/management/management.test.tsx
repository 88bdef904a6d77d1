/*
 * Checks the buttons of an integration and the colours of its states by rendering to static
 * markup, without a browser or DOM. Regular expressions then pull the labels and classes out of
 * the HTML string, so the tests depend on how the buttons and tags are written out there.
 */
import type { ComponentProps } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { IntegrationActionSet } from './IntegrationActionSet.tsx';
import { integrationStatusItems, PluginManagementStatuses } from './PluginManagementStatuses.tsx';

type ActionSet = ComponentProps<typeof IntegrationActionSet>;

/**
 * A complete set of props, with everything allowed and nothing busy. The tests override single
 * fields of it.
 */
const texts: ActionSet = {
  installed: true,
  updateAvailable: true,
  busyAction: null,
  busyLabel: 'Working…',
  installLabel: 'Install',
  updateLabel: 'Update',
  selfTestLabel: 'Test',
  openLabel: 'Open',
  uninstallLabel: 'Remove',
  uninstallSummary: 'Remove it',
  uninstallDetail: 'Really',
  canInstall: true,
  canOpen: true,
  onAction() {},
};

/** The labels of the buttons; disabled ones in brackets. */
function buttonsOf(part: Partial<ActionSet>): string[] {
  const markup = renderToStaticMarkup(<IntegrationActionSet {...texts} {...part} />);
  // The first group holds the attributes of a button, the second its text up to the next tag. A
  // button counts as disabled when `aria-disabled` appears among the attributes, whatever its
  // value.
  return [...markup.matchAll(/<button([^>]*)>([^<]*)/g)].map(([, attributes = '', label = '']) =>
    attributes.includes('aria-disabled') ? `(${label})` : label,
  );
}

test('an integration offers what can be done with it now, one thing at a time', () => {
  expect(buttonsOf({})).toEqual(['Update', 'Test', 'Open', 'Remove']);
  // An update that does not exist removes its button, while an application that cannot be opened
  // keeps a disabled one.
  expect(buttonsOf({ updateAvailable: false, canOpen: false })).toEqual(['Test', '(Open)', 'Remove']);
  expect(buttonsOf({ installed: false })).toEqual(['Install', 'Open']);
  expect(buttonsOf({ busyAction: 'update' })).toEqual(['(Working…)', '(Test)', '(Open)', '(Remove)']);
});

test('a state is good, bad or in between whatever it is called in the window', () => {
  const items = integrationStatusItems(
    { availability: 'detected', integration: 'broken', instance: 'stale', eventHealth: 'healthy' },
    {
      software: 'App',
      integration: 'Link',
      instance: 'Window',
      events: 'News',
      availability: { detected: 'there', not_found: 'not there' },
      integrationState: { installed: 'there', not_installed: 'not there', broken: 'torn' },
      instanceState: { running: 'open', not_running: 'closed', stale: 'asleep' },
      eventHealth: { healthy: 'fresh', never_seen: 'none', stale: 'old', invalid: 'wrong' },
    },
  );
  // The extra item has no label and a neutral tone, so it must come out as the bare value with no
  // second class.
  const shown = renderToStaticMarkup(
    <PluginManagementStatuses items={[...items, { id: 'x', value: 'so', tone: 'neutral' }]} />,
  );
  expect([...shown.matchAll(/class="tag ?(\w*)">([^<]*)/g)].map(([, look, text]) => [look, text])).toEqual([
    ['good', 'App · there'],
    ['bad', 'Link · torn'],
    ['fair', 'Window · asleep'],
    ['good', 'News · fresh'],
    ['', 'so'],
  ]);
});
