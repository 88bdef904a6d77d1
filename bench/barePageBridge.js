// Gives the page two calls: the position is asked for and answered, a move is only sent.
vantrelHost.expose('api', {
  getWindowPosition: () => vantrelHost.invoke('position'),
  moveWindow: (x, y) => vantrelHost.send('move', x, y),
});
