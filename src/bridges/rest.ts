import { createCalls } from './calls.ts';

vantrelHost.expose('restScreen', createCalls(methodsOf.rest, vantrelHost));
