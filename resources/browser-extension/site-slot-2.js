/** Says that a page is open, and nothing else. */
const open = () => chrome.runtime.connect({ name: 'site-slot-2' });
open();
// The way back in the browser finds the page as it was, without its port.
addEventListener('pageshow', ({ persisted }) => persisted && open());
