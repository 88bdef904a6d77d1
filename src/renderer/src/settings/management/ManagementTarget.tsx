import { createContext, type ReactNode, use, useEffect, useRef } from 'react';

/** The panel or card to show next, after a link to it was clicked. `arrive` clears it. */
export const WantedPanel = createContext<{ id: string | null; arrive: () => void }>({ id: null, arrive() {} });

/** A panel or card that can be linked to: it scrolls to the top and takes the focus. */
export function ManagementTarget({ id, children }: { id: string; children: ReactNode }) {
  const { id: wanted, arrive } = use(WantedPanel);
  const element = useRef<HTMLElement>(null);
  useEffect(() => {
    if (wanted !== id) return;
    element.current?.scrollIntoView({ behavior: 'smooth', block: 'start' });
    element.current?.focus({ preventScroll: true });
    arrive();
  }, [wanted, id, arrive]);
  return (
    <section ref={element} className="panels" tabIndex={-1} data-management-target={id}>
      {children}
    </section>
  );
}
