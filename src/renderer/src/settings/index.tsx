import '../kit/house.css';
import './settings.css';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { keepFocus } from '../kit/keepFocus.ts';
import { LanguageProvider } from '../kit/language.tsx';
import { RendererErrorBoundary } from '../kit/RendererErrorBoundary.tsx';
import { SettingsApp } from './SettingsApp.tsx';
import { startShell } from './shell.ts';

keepFocus();
const root = createRoot(document.getElementById('root')!);
// At once, so that the language is asked for before all else: the pages would show up in Chinese otherwise.
flushSync(() =>
  root.render(
    <RendererErrorBoundary scope="settings">
      <LanguageProvider>
        <SettingsApp />
      </LanguageProvider>
    </RendererErrorBoundary>,
  ),
);
startShell();
