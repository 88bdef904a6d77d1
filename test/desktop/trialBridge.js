// Calls, sends and navigates in the page as the test says, and reports what arrives on the channel "news".
vantrelHost.on('invoke', (number, channel, ...args) =>
  vantrelHost.invoke(channel, ...args).then(
    (value) => vantrelHost.send('answer', number, value),
    (error) => vantrelHost.send('answer', number, undefined, error.message),
  ),
);
vantrelHost.on('tell', (channel, ...args) => vantrelHost.send(channel, ...args));
vantrelHost.on('visit', (url) => location.assign(url));
vantrelHost.on('news', (...payload) => vantrelHost.send('heard', ...payload));
