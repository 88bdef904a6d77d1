/** Node's module for requests. An import of it also reads in all of `fetch`, which would make every start of the pet longer. */
export const http = process.getBuiltinModule('node:http');
