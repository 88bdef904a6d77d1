/** What JSX becomes in a page that has only React itself. */
export { createElement, Fragment } from 'react';
