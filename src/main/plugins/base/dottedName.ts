/** At least two words joined by dots: the form of the names of plugins, capabilities and events. */
export const dottedNamePattern = /^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+$/;
