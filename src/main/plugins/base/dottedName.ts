/** At least two words joined by dots. Plugins, capabilities and events are called so. */
export const dottedNamePattern = /^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+$/;
