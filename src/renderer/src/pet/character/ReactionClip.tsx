import { useEffectEvent, useLayoutEffect, useState } from 'react';
import type { CharacterId } from '../../../../shared/values.ts';
import type { ReactionRequest } from '../reactions/reactionQueue.ts';
import { reactionStickerFor } from './characterPictures.ts';
import { Film } from './Film.tsx';

export interface ReactionResult {
  request: ReactionRequest;
  reason: 'completed' | 'error';
}

interface ReactionClipProps {
  request: ReactionRequest;
  characterId: CharacterId;
  reducedMotion: boolean;
  onPlayingChange(playing: boolean): void;
  onFinish(result: ReactionResult): void;
  onAssetError(request: ReactionRequest): void;
}

/** A sticker that stands in for the whole character while it plays, once. */
export function ReactionClip(props: ReactionClipProps) {
  const { request, characterId, reducedMotion, onPlayingChange, onFinish, onAssetError } = props;
  const sticker = reactionStickerFor(characterId, request.id);
  const isAnimated = sticker.supportsAnimation && !reducedMotion;
  const lengthMs = isAnimated ? sticker.cycleMs : sticker.staticDisplayMs;
  const [phase, setPhase] = useState<'loading' | 'playing' | 'over'>('loading');
  const finish = useEffectEvent((reason: ReactionResult['reason']) => {
    setPhase('over');
    onFinish({ request, reason });
  });
  const report = useEffectEvent(onPlayingChange);

  useLayoutEffect(() => {
    if (phase !== 'playing') return;
    report(true);
    const timer = setTimeout(() => finish('completed'), lengthMs);
    return () => {
      clearTimeout(timer);
      report(false);
    };
  }, [phase, lengthMs]);

  if (phase === 'over') return null;
  const onLoad = () => setPhase('playing');
  const onError = () => {
    onAssetError(request);
    setPhase('over');
    onFinish({ request, reason: 'error' });
  };
  const shown = {
    className: 'pet-reaction',
    'data-reaction-id': request.id,
    'data-reaction-mode': isAnimated ? 'animated' : 'static',
    'data-reaction-phase': phase,
  };
  if (isAnimated) return <Film {...shown} strip={sticker} onStart={onLoad} onFailure={onError} />;
  return <img {...shown} src={sticker.staticUrl} alt="" draggable={false} onLoad={onLoad} onError={onError} />;
}
