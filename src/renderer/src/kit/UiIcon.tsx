/** SVG paths on a 24 x 24 grid, drawn as lines. */
const icons = {
  sparkle: 'M11 5q1.2 6.8 8 8-6.8 1.2-8 8-1.2-6.8-8-8 6.8-1.2 8-8ZM19 2.500v4M17 4.500h4',
  pet: 'M5.6 9.2 5 4.600l4.2 2.200a8.6 8.6 0 0 1 5.6 0L19 4.600l-.6 4.600a7.6 7.6 0 0 1 1.6 4.600c0 4-3.6 6.7-8 6.700s-8-2.7-8-6.700a7.6 7.6 0 0 1 1.6-4.600ZM9 12.600v.8M15 12.600v.8M9.8 16.300q2.2 1.7 4.4 0',
  settings:
    'M10 5.7L10.3 3.3L13.7 3.3L14 5.7L15.1 6.2L17 4.6L19.4 7L17.8 8.9L18.3 10L20.7 10.3L20.7 13.7L18.3 14L17.8 15.1L19.4 17L17 19.4L15.1 17.8L14 18.3L13.7 20.7L10.3 20.7L10 18.3L8.9 17.8L7 19.4L4.6 17L6.2 15.1L5.7 14L3.3 13.7L3.3 10.3L5.7 10L6.2 8.9L4.6 7L7 4.6L8.9 6.2ZM12 9a3 3 0 1 0 0 6 3 3 0 0 0 0-6Z',
  clock: 'M12 3.500a8.5 8.5 0 1 0 0 17 8.5 8.5 0 0 0 0-17ZM12 7.500V12l3 2',
  timer: 'M12 6a7.5 7.5 0 1 0 0 15 7.5 7.5 0 0 0 0-15ZM9.5 3h5M12 3v3M18 6.500l1.3 1.300M12 10v3.5',
  history:
    'M4 5.500h14M4 10.500h7M4 15.500h5M16.5 11.500a4.8 4.8 0 1 0 0 9.6 4.8 4.8 0 0 0 0-9.600ZM16.5 14v2.500l1.6 1',
  heart: 'M12 20C7 16.3 3.5 13 3.5 9.200A4.6 4.6 0 0 1 12 6.800a4.6 4.6 0 0 1 8.5 2.400C20.5 13 17 16.3 12 20Z',
  chat: 'M12 4c-4.7 0-8.5 3-8.5 6.9 0 2.2 1.2 4.1 3.1 5.400L6 20l4-2.300c.6.1 1.3.2 2 .2 4.7 0 8.5-3.1 8.5-7S16.7 4 12 4ZM8.3 11h0M12 11h0M15.7 11h0',
  plus: 'M12 5v14M5 12h14',
  send: 'M20.5 3.5 3.5 10.300l6.7 3.5 3.5 6.700ZM20.5 3.5 10.2 13.8',
  copy: 'M10.5 8.500h7a2 2 0 0 1 2 2v7.500a2 2 0 0 1-2 2h-7a2 2 0 0 1-2-2v-7.500a2 2 0 0 1 2-2ZM5.5 15.500a1 1 0 0 1-1-1V6a2 2 0 0 1 2-2h8a1 1 0 0 1 1 1',
  check: 'M5 12.500l4.7 4.500L19 7.5',
  shield: 'M12 3.500l7 2.700v5.300c0 4.3-2.9 7.4-7 9-4.1-1.6-7-4.7-7-9V6.200ZM8.8 12l2.3 2.2 4.2-4.4',
  warning:
    'M10.3 4.7 3.2 17a2 2 0 0 0 1.7 3h14.200a2 2 0 0 0 1.7-3L13.7 4.700a2 2 0 0 0-3.4 0ZM12 9.500V13M12 16.500h0',
};
/**
 * Taken from the table's keys: a new entry in icons is accepted as a name at once, and removing
 * one turns its remaining uses into type errors.
 */
export type UiIconName = keyof typeof icons;

interface UiIconProps {
  name: UiIconName;
  /**
   * Width and height in pixels. The line grows along with it: 7.5 percent of the 24-unit grid is
   * 1.8 units, which at size 18 gives about 1.35 pixels.
   */
  size?: number;
  className?: string;
}

/**
 * Draws one path scaled from the grid to the wanted size, in the text colour of its surroundings.
 * It is hidden from screen readers, so a button that shows nothing but an icon needs a label of
 * its own.
 */
export function UiIcon({ name, size = 18, className = '' }: UiIconProps) {
  // The type rules out unknown names, but one that arrives unchecked at run time draws nothing
  // instead of an empty square that takes up space.
  if (!icons[name]) return null;
  return (
    <svg
      className={`ui-icon ${className}`.trimEnd()}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      // In percent: WebKit scales a width in pixels twice when the user has large text.
      strokeWidth="7.5%"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d={icons[name]} />
    </svg>
  );
}
