import '../kit/house.css';
import './conversation.css';
import { createRoot } from 'react-dom/client';
import { keepFocus } from '../kit/keepFocus.ts';
import { LanguageProvider } from '../kit/language.tsx';
import { RendererErrorBoundary } from '../kit/RendererErrorBoundary.tsx';
import { ConversationApp } from './ConversationApp.tsx';

keepFocus();
createRoot(document.getElementById('root')!).render(
  <RendererErrorBoundary scope="chat">
    <LanguageProvider>
      <ConversationApp />
    </LanguageProvider>
  </RendererErrorBoundary>,
);
