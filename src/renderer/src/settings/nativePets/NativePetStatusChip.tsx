/*
 * Draws a management tag for native pets, narrowing the choice of tones to success and neutral.
 */
import { PluginManagementStatus } from '../management/PluginManagementStatuses.tsx';

export function NativePetStatusChip({ text, tone = 'neutral' }: { text: string; tone?: 'success' | 'neutral' }) {
  return (
    <PluginManagementStatus
      value={text}
      tone={tone === 'success' ? 'positive' : 'neutral'}
      className="native-pet-status-chip"
    />
  );
}
