/** For tests: completes when nothing reads or writes any more, and whoever waited for that has gone on. */
export async function diskIsQuiet(): Promise<void> {
  const isBusy = () => process.getActiveResourcesInfo().some((name) => /^(FSReq|CloseReq)/.test(name));
  do {
    await new Promise((done) => setTimeout(done));
  } while (isBusy());
}
