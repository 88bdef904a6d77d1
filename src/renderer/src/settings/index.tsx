import '../kit/house.css';
import './settings.css';
import { createRoot } from 'react-dom/client';
import { keepFocus } from '../kit/keepFocus.ts';
import { LanguageProvider } from '../kit/language.tsx';
import { RendererErrorBoundary } from '../kit/RendererErrorBoundary.tsx';
import { SettingsApp } from './SettingsApp.tsx';
import { startShell } from './shell.ts';

keepFocus();
startShell();
createRoot(document.getElementById('root')!).render(
  <RendererErrorBoundary scope="settings">
    <LanguageProvider>
      <SettingsApp />
    </LanguageProvider>
  </RendererErrorBoundary>,
);
