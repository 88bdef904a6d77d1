// Draws a red square that stays at one place of the screen, wherever its window is.
const square = { x: 480, y: 330, size: 60 };
const box = document.createElement('div');
const place = (x, y) => {
  const [left, top] = [square.x - x, square.y - y];
  box.style.cssText = `position:fixed;left:${left}px;top:${top}px;width:${square.size}px;height:${square.size}px;background:#f00`;
};
addEventListener('DOMContentLoaded', () => document.body.append(box));
place(400, 300);
vantrelHost.on('window stands at', place);
box.addEventListener('pointerdown', (event) => box.setPointerCapture(event.pointerId));
box.addEventListener('pointermove', (event) => {
  if (event.buttons) vantrelHost.send('pulled to', event.screenX, event.screenY);
});
