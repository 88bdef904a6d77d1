import type { ReactNode } from 'react';
import { defaultCharacterId } from '../../../shared/values.ts';
import { Button } from './Button.tsx';
import { poseUrl } from './characterResources.ts';

interface OpeningProps {
  loading: string;
  /** Why loading failed; empty while it still loads. */
  error: ReactNode;
  retry: string;
  onRetry: () => void;
}

/** What a window shows until its data has loaded for the first time. */
export function Opening({ loading, error, retry, onRetry }: OpeningProps) {
  if (!error) return <p className="opening soft">{loading}</p>;
  return (
    <div className="opening" role="alert">
      <img src={poseUrl(defaultCharacterId, 'please-wait')} alt="" draggable={false} />
      <p>{error}</p>
      <Button look="primary" onClick={onRetry}>
        {retry}
      </Button>
    </div>
  );
}
