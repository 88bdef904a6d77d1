import type { Language } from '../../../../shared/values.ts';
import type { PluginNotice } from './accessCenter.ts';

/** The result of an action, beside its button. */
export const NoticeLine = ({ notice, language }: { notice: PluginNotice | null; language: Language }) => (
  <p role="status" className={notice?.hasFailed ? 'notice fair' : undefined}>
    {notice?.text(language)}
  </p>
);
