import { createCalls } from './calls.ts';

vantrelHost.expose('api', createCalls(methodsOf.pet, vantrelHost));
