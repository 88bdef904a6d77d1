import '../kit/house.css';
import { createRoot } from 'react-dom/client';
import { LanguageProvider } from '../kit/language.tsx';
import { RendererErrorBoundary } from '../kit/RendererErrorBoundary.tsx';
import { PetApp } from './PetApp.tsx';

createRoot(document.getElementById('root')!).render(
  <RendererErrorBoundary scope="pet">
    <LanguageProvider>
      <PetApp />
    </LanguageProvider>
  </RendererErrorBoundary>,
);
