tellPet({
  DocumentNew: 'document.created',
  DocumentOpen: 'document.opened',
  DocumentAfterSave: 'document.save',
  DocumentAfterClose: 'document.closed',
  WindowActivate: 'window.activated',
  WindowDeactivate: 'window.deactivated',
});
