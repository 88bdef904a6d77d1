/** JSX compiles to calls of these: the page offers React, but no JSX runtime. */
export { createElement, Fragment } from 'react';
