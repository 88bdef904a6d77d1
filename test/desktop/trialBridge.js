// Does in the page what the test tells it to, and tells what it hears.
vantrelHost.on('invoke', (number, channel, ...args) =>
  vantrelHost.invoke(channel, ...args).then(
    (value) => vantrelHost.send('answer', number, value),
    (error) => vantrelHost.send('answer', number, undefined, error.message),
  ),
);
vantrelHost.on('tell', (channel, ...args) => vantrelHost.send(channel, ...args));
vantrelHost.on('visit', (url) => location.assign(url));
vantrelHost.on('news', (...payload) => vantrelHost.send('heard', ...payload));
