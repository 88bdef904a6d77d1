/*
 * Draws a character's avatar in a span whose class carries the size, using the default character
 * if none is given. It is hidden from screen readers, so nearby text has to name the character.
 */
import { type CharacterId, defaultCharacterId } from '../../../shared/values.ts';
import { getCharacterRendererProfile } from './characterResources.ts';

interface ProductAvatarProps {
  size?: 'small' | 'medium' | 'large';
  className?: string;
  characterId?: CharacterId;
}

export function ProductAvatar({
  size = 'medium',
  className = '',
  characterId = defaultCharacterId,
}: ProductAvatarProps) {
  return (
    <span
      className={`product-avatar product-avatar-${size} ${className}`.trimEnd()}
      data-character-id={characterId}
      aria-hidden="true"
    >
      <img src={getCharacterRendererProfile(characterId).avatarUrl} alt="" draggable={false} />
    </span>
  );
}
