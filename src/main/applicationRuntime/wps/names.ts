/** The three programs of WPS Office: Writer, Spreadsheets and Presentation. Each has an add-in of its own. */
export const wpsAppTypes = ['wps', 'et', 'wpp'] as const;
export type WpsAppType = (typeof wpsAppTypes)[number];

export const wpsAddinVersion = '0.1.0';

export const wpsEntryName = (type: WpsAppType): string => `vantrel_pal_linking_${type}`;
export const wpsAddinFolder = (type: WpsAppType, version: string): string => `${wpsEntryName(type)}_${version}`;
