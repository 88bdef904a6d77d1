/** Resolves when no file operation is pending and the code that waited for them has run. */
export async function diskIsQuiet(): Promise<void> {
  const isBusy = () => process.getActiveResourcesInfo().some((name) => /^(FSReq|CloseReq)/.test(name));
  do {
    await new Promise((done) => setTimeout(done));
  } while (isBusy());
}
