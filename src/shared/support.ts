interface Contacts {
  /** Link and QR code of our pack in the WeChat sticker store. */
  stickers: { link: string; qrPath: string } | null;
  videoChannel: { qrPath: string } | null;
  /** For people who need help. */
  support: { email: string; qrPath: string } | null;
}

/** Contacts on the support page, which leaves out those that are null. Check them before a release. */
export const contacts: Readonly<Contacts> = { stickers: null, videoChannel: null, support: null };
