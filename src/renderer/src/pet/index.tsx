import { createRoot } from 'react-dom/client';
import { PetApp } from './PetApp.tsx';

createRoot(document.getElementById('root')!).render(<PetApp />);
