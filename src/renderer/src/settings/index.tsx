import '../kit/house.css';
import './settings.css';
import { createRoot } from 'react-dom/client';
import { LanguageProvider } from '../kit/language.tsx';
import { RendererErrorBoundary } from '../kit/RendererErrorBoundary.tsx';
import { SettingsApp } from './SettingsApp.tsx';

createRoot(document.getElementById('root')!).render(
  <RendererErrorBoundary scope="settings">
    <LanguageProvider>
      <SettingsApp />
    </LanguageProvider>
  </RendererErrorBoundary>,
);
