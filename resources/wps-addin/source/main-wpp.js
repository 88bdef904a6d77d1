tellPet({
  NewPresentation: 'document.created',
  PresentationOpen: 'document.opened',
  PresentationCloseFinal: 'document.closed',
  WindowActivate: 'window.activated',
});
