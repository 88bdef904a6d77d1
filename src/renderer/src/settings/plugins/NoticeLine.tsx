import type { Language } from '../../../../shared/values.ts';
import type { PluginNotice } from './accessCenter.ts';

/** Tells how an action went, beside the button that began it. */
export const NoticeLine = ({ notice, language }: { notice: PluginNotice | null; language: Language }) => (
  <p role="status" className={notice?.hasFailed ? 'notice fair' : undefined}>
    {notice?.text(language)}
  </p>
);
