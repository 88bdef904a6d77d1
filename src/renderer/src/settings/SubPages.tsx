/*
 * Keeps the selected id in local state and renders a row of tabs above one shared panel. The panel
 * is keyed by that id, so switching builds it anew and state inside the previous page is lost.
 */
import { type ReactElement, useId, useState } from 'react';
import type { Language } from '../../../shared/values.ts';
import { useLanguage } from '../kit/language.tsx';
import { Tab, TabList } from '../kit/TabList.tsx';

export interface SubPage {
  id: string;
  label: Readonly<Record<Language, string>>;
  page: ReactElement;
}

/** Pages side by side in one place; each is there only while it is shown. */
export function SubPages({ label, pages }: { label: string; pages: readonly SubPage[] }) {
  const { language } = useLanguage();
  // The first page is taken once, at mount. With no pages the selection is null and the panel
  // stays empty, as it also does if the selected page later leaves the list.
  const [selected, select] = useState(pages[0]?.id ?? null);
  const panelId = useId();
  return (
    <>
      <TabList
        className="sub-tabs"
        label={label}
        orientation="horizontal"
        ids={pages.map(({ id }) => id)}
        selected={selected}
        onSelect={select}
      >
        {pages.map((page) => (
          <Tab
            key={page.id}
            id={`${panelId}-${page.id}`}
            isSelected={page.id === selected}
            aria-controls={panelId}
            onClick={() => select(page.id)}
          >
            {page.label[language]}
          </Tab>
        ))}
      </TabList>
      <div key={selected} id={panelId} className="page" role="tabpanel" aria-labelledby={`${panelId}-${selected}`}>
        {pages.find(({ id }) => id === selected)?.page}
      </div>
    </>
  );
}
