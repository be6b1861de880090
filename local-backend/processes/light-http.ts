// To be imported before anything else in a process. Node's module for HTTP also offers the classes of web sockets, and whoever
// imports it loads a whole client along for them, which takes longer than all else that it needs. Nobody takes them from there.
const http = process.getBuiltinModule('node:http');
for (const name of ['WebSocket', 'CloseEvent', 'MessageEvent']) {
  Object.defineProperty(http, name, { value: undefined });
}
