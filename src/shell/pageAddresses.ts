/** Where pages live: a private scheme that serves the folder of the built pages and nothing else. */
export const pageScheme = 'vantrel-app';
export const pageFolder = `${pageScheme}://pages/`;

export const emptyPage = 'about:blank';
