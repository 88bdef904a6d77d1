/*
 * Shows up to three tags for a provider: recommended, key stored and active.
 */
import type { ProviderPreset, ProviderView } from '../../../../shared/config.ts';
import { useTexts } from '../shell.ts';

interface ProviderBadgesProps {
  provider: ProviderView;
  preset: ProviderPreset | undefined;
  active: boolean;
}

export function ProviderBadges({ provider, preset, active }: ProviderBadgesProps) {
  const { models: texts } = useTexts();
  // The tags are independent of each other. A provider without a preset just lacks the
  // recommendation.
  return (
    <span className="cluster">
      {preset?.recommended && <span className="tag fair">{texts.badgeRecommend}</span>}
      {provider.hasKey && <span className="tag">{texts.badgeHasKey}</span>}
      {active && <span className="tag good">{texts.badgeActive}</span>}
    </span>
  );
}
