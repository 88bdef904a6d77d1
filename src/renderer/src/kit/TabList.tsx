/*
 * Builds an accessible tab list from a container and its buttons. Key presses bubble from a tab to
 * the list, idForKey turns them into an id, and onSelect passes it to the owner, who has to render
 * the tabs with a new isSelected for the choice to show.
 */
import { type ComponentProps, type KeyboardEvent, useRef } from 'react';
import { idForKey, type Orientation } from './idForKey.ts';

interface TabListProps<Id extends string> extends Omit<ComponentProps<'div'>, 'onSelect'> {
  label: string;
  /** In display order. */
  ids: readonly Id[];
  selected: Id | null;
  orientation?: Orientation;
  onSelect: (id: Id) => void;
}

/** One Tab stop for the whole list; the arrow keys move through the tabs and open them. */
export function TabList<Id extends string>(props: TabListProps<Id>) {
  const { label, ids, selected, orientation = 'vertical', onSelect, ...rest } = props;
  const list = useRef<HTMLDivElement>(null);
  const followKey = (event: KeyboardEvent) => {
    const id = idForKey(event.key, { current: selected, ids, orientation });
    // Other keys keep their usual effect in the browser.
    if (!id) return;
    event.preventDefault();
    onSelect(id);
    // Waits a frame so that the new selection can be rendered first; an immediate search would
    // find the old tab.
    requestAnimationFrame(() => list.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus());
  };
  return (
    <div {...rest} ref={list} role="tablist" aria-orientation={orientation} aria-label={label} onKeyDown={followKey} />
  );
}

interface TabProps extends Omit<ComponentProps<'button'>, 'role' | 'type'> {
  isSelected: boolean;
}

export function Tab({ isSelected, className = '', ...rest }: TabProps) {
  return (
    <button
      tabIndex={isSelected ? 0 : -1}
      {...rest}
      type="button"
      className={`tab ${className}`.trimEnd()}
      role="tab"
      aria-selected={isSelected}
    />
  );
}
