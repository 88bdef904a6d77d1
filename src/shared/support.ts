interface Contacts {
  /** The page of the sticker pack in the WeChat sticker store, and its QR code. */
  stickers: { link: string; qrPath: string } | null;
  videoChannel: { qrPath: string } | null;
  /** Where people write when something does not work. */
  support: { email: string; qrPath: string } | null;
}

/**
 * Where people find us outside of the application; pictures lie beside the
 * pages. What is null does not exist, and nothing speaks of it. Look here
 * before a release.
 */
export const contacts: Readonly<Contacts> = { stickers: null, videoChannel: null, support: null };
