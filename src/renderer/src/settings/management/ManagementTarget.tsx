import { createContext, type ReactNode, use, useEffect, useRef } from 'react';

/** The panel to which a card has led the user, until it is there. */
export const WantedPanel = createContext<{ id: string | null; arrive: () => void }>({ id: null, arrive() {} });

/** Where a card can lead: it comes to the top and takes the keyboard. */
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
