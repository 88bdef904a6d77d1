import { useLanguage } from '../../kit/language.tsx';
import { usePart } from '../../kit/live.ts';
import type { NativePetSectionId, NativePets } from './nativePets.ts';
import { type NativePetTextKey, nativePetTexts } from './nativePetTexts.ts';

const looks: Partial<Record<NativePetTextKey, string>> = {
  failed: 'bad',
  unsafe: 'bad',
  resourceInvalid: 'bad',
  notReady: 'fair',
  dshRestartRequired: 'fair',
};

/** The notice of the last action, shown in the section where that was started. */
export function Outcome({ natives, section }: { natives: NativePets; section: NativePetSectionId }) {
  const { language } = useLanguage();
  const last = usePart(natives.actions, (state) => state.notice);
  const notice = natives.state.section === section ? last : null;
  return (
    <p role="status" className={notice ? `notice ${looks[notice] ?? ''}`.trimEnd() : undefined}>
      {notice && nativePetTexts[language][notice]}
    </p>
  );
}
