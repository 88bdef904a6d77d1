tellPet({
  NewWorkbook: 'document.created',
  WorkbookOpen: 'document.opened',
  WorkbookAfterSave: 'document.save',
  WindowActivate: 'window.activated',
  WindowDeactivate: 'window.deactivated',
});
