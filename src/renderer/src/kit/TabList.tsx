import { type ComponentProps, type KeyboardEvent, useRef } from 'react';
import { idForKey } from './idForKey.ts';

interface TabListProps<Id extends string> extends Omit<ComponentProps<'div'>, 'onSelect'> {
  label: string;
  /** In the order in which they stand there. */
  ids: readonly Id[];
  selected: Id | null;
  onSelect: (id: Id) => void;
}

/** The keyboard stops here once; its arrow keys then walk through the tabs and open them. */
export function TabList<Id extends string>({ label, ids, selected, onSelect, ...rest }: TabListProps<Id>) {
  const list = useRef<HTMLDivElement>(null);
  const followKey = (event: KeyboardEvent) => {
    const id = idForKey(event.key, selected, ids);
    if (!id) return;
    event.preventDefault();
    onSelect(id);
    requestAnimationFrame(() => list.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus());
  };
  return (
    <div {...rest} ref={list} role="tablist" aria-orientation="vertical" aria-label={label} onKeyDown={followKey} />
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
