/*
 * Edits the key, address and model of one provider and offers four actions on them: test and
 * activate, save the key alone, save address and model alone, and delete the key. The fields are
 * local drafts that start from the stored provider, with preset values standing in for empty ones.
 * Each action goes through `settingsApi`. A failed test or save leaves its error in `result`,
 * while success ends in `succeed`, which shows a message and has the parent reload the stored
 * state.
 */
import { useId, useRef, useState } from 'react';
import type { ProviderPreset, ProviderTestResult, ProviderView } from '../../../../shared/config.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { baseUrlProblem } from '../../../../shared/safeAddresses.ts';
import { Button } from '../../kit/Button.tsx';
import { formatErrorMessage } from '../../kit/errorMessages.ts';
import { bringIntoView } from '../bringIntoView.ts';
import { settingsApi } from '../settingsApi.ts';
import { useTexts } from '../shell.ts';
import { providerCopy, providerDisplayLabel } from './providerCopy.ts';

interface ProviderPanelProps {
  provider: ProviderView;
  preset: ProviderPreset | undefined;
  active: boolean;
  /**
   * Awaited after a successful change, so that the parent can reload the provider passed in here.
   */
  onChanged: () => Promise<void>;
  onFlash: (text: string) => void;
}

/**
 * Gives a rejected call the same shape as a failed test, so one place in the markup can show both.
 */
const failure = (error: unknown): ProviderTestResult => ({
  ok: false,
  error: { code: 'UNKNOWN', detail: messageOf(error) },
});

/** Key, address and model of one provider. A typed key is sent to main, which never returns it. */
export function ProviderPanel({ provider, preset, active, onChanged, onFlash }: ProviderPanelProps) {
  const { models: texts, language } = useTexts();
  // The stored values are read on mount only, and a later reload does not overwrite what is being
  // typed. The parent therefore keys the panel by provider id.
  const [baseURL, setBaseURL] = useState(provider.baseURL);
  const [model, setModel] = useState(provider.model);
  const [key, setKey] = useState('');
  const [isTesting, setIsTesting] = useState(false);
  const [result, setResult] = useState<ProviderTestResult | null>(null);
  const modelListId = useId();
  const buttons = useRef<HTMLDivElement>(null);
  const { id, hasKey } = provider;
  // A key of nothing but spaces counts as none: it cannot be saved, and a test then uses the
  // stored key.
  const apiKey = key.trim();
  const label = providerDisplayLabel(provider, language);
  const hint = providerCopy[id]?.hint[language];
  // An empty sign-up address falls back to the documentation too, which `??` would not do.
  const signupUrl = preset?.signupUrl || preset?.docs;
  /** Defaults for empty fields. */
  const usual = { baseURL: preset?.baseURL ?? provider.baseURL, model: preset?.models[0] ?? provider.model };
  // What the actions really use. With the model field blank and preset models "a" and "b", "a" is
  // sent; without a preset it is the stored model.
  const chosen = { baseURL: baseURL.trim() || usual.baseURL, model: model.trim() || usual.model };

  const succeed = async (text: string) => {
    onFlash(text);
    await onChanged();
  };

  // Tests the chosen values and activates the provider in one call. Problems found here, a missing
  // key or a bad address, are shown without calling main.
  const test = async () => {
    // Enter in the key field gets here even while the button is disabled.
    if (isTesting) return;
    // The key comes first: with neither a typed nor a stored one, the address is not looked at.
    const problem = apiKey || hasKey ? baseUrlProblem(chosen.baseURL) : 'MISSING_API_KEY';
    if (problem) return setResult({ ok: false, error: { code: problem } });
    // Also makes the three fields read-only, so the draft cannot change before the answer is
    // applied to it.
    setIsTesting(true);
    // Enter in the key field starts the test too, and the button with its progress may be out of view.
    bringIntoView(buttons.current);
    setResult(null);
    // `apiKey` is left out of the request when none was typed, which leaves main to use the stored
    // key.
    const answer = await settingsApi
      .testAndActivateProvider({ id, ...chosen, ...(apiKey && { apiKey }) })
      .catch(failure);
    setIsTesting(false);
    setResult(answer);
    // After a failure the typed key and the other fields stay, ready to be corrected.
    if (!answer.ok) return;
    setKey('');
    // Puts the model that was really tested into the field, which may have been blank.
    setModel(chosen.model);
    // A stored key is tested only at its stored address, so that field goes back to it.
    setBaseURL(apiKey ? chosen.baseURL : provider.baseURL);
    await succeed(texts.connectedFlash(label));
  };

  // Stores the key without testing it. Edits to address and model stay in their fields, unsaved.
  const saveKey = async () => {
    try {
      await settingsApi.setApiKey(id, apiKey);
    } catch (error) {
      // The typed key stays in its field when storing it fails.
      return setResult(failure(error));
    }
    setKey('');
    setResult(null);
    await succeed(texts.savedKeyFlash(label));
  };

  const saveConfig = async () => {
    const problem = baseUrlProblem(chosen.baseURL);
    // The stored provider is spread first, so the chosen address and model replace its own and its
    // other fields go back unchanged. A typed key is not part of this.
    const answer: ProviderTestResult = problem
      ? { ok: false, error: { code: problem } }
      : await settingsApi.upsertProvider({ ...provider, ...chosen }).catch(failure);
    // Success is told by the flash message, so the line for results shows only failures here.
    setResult(answer.ok ? null : answer);
    if (answer.ok) await succeed(texts.savedConfigFlash(label));
  };

  const clearKey = async () => {
    await settingsApi.setApiKey(id, '');
    // The last result was about the key that has just been deleted.
    setResult(null);
    await succeed(texts.clearedKeyFlash(label));
  };

  return (
    <div className="provider" data-active={active || undefined}>
      {hint && <p className="soft">{hint}</p>}
      <div className="fields">
        <label className="field">
          {texts.baseUrlLabel}
          <input
            className="input"
            type="url"
            spellCheck={false}
            value={baseURL}
            placeholder={usual.baseURL}
            readOnly={isTesting}
            onChange={({ target }) => setBaseURL(target.value)}
          />
        </label>
        <label className="field">
          {texts.modelLabel}
          <input
            className="input"
            spellCheck={false}
            list={modelListId}
            value={model}
            placeholder={usual.model}
            readOnly={isTesting}
            onChange={({ target }) => setModel(target.value)}
          />
          <datalist id={modelListId}>
            {preset?.models.map((name) => (
              <option key={name} value={name} />
            ))}
          </datalist>
        </label>
      </div>
      <div className="field">
        <div className="row">
          <label htmlFor={`${modelListId}-key`}>{texts.apiKeyLabel}</label>
          {signupUrl && (
            <Button look="link" onClick={() => settingsApi.openExternal(signupUrl)}>
              {hasKey ? texts.signupConsole : texts.signupNew}
            </Button>
          )}
        </div>
        <input
          id={`${modelListId}-key`}
          className="input"
          type="password"
          autoComplete="off"
          value={key}
          placeholder={hasKey ? texts.apiKeyPlaceholderSaved : texts.apiKeyPlaceholderEmpty}
          readOnly={isTesting}
          onChange={({ target }) => setKey(target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter') void test();
          }}
        />
      </div>
      <div role="status">
        {result && (
          <p ref={bringIntoView} className={result.ok ? 'notice' : 'notice bad'}>
            {result.ok ? `✓ ${texts.testConnected}` : `✗ ${formatErrorMessage(result.error, language)}`}
          </p>
        )}
      </div>
      <div ref={buttons} className="cluster">
        <Button look="primary" busy={isTesting} disabled={isTesting} onClick={test}>
          {isTesting ? texts.testingButton : active ? texts.retestButton : texts.testEnableButton}
        </Button>
        <Button title={texts.saveKeyOnlyTitle} disabled={isTesting || !apiKey} onClick={saveKey}>
          {texts.saveKeyOnlyButton}
        </Button>
        <Button disabled={isTesting} onClick={saveConfig}>
          {texts.saveConfigOnlyButton}
        </Button>
        {hasKey && (
          <Button look="danger" className="apart" disabled={isTesting} onClick={clearKey}>
            {texts.clearKeyButton}
          </Button>
        )}
      </div>
    </div>
  );
}
