/** The sites whose visits the pet may notice. Each is allowed by a click and by the browser's own question. */

const messages = {
  en: {
    remove: 'Remove',
    invalid: 'Please enter one exact HTTPS address, or one on this computer, such as https://example.com.',
    known: 'This site is allowed already.',
    full: 'There is room for eight sites. Remove one to make room for another.',
    refused: 'The browser did not get your permission, so nothing was added.',
    added: 'It counts from the next time that you open the site.',
  },
  zh: {
    remove: '移除',
    invalid: '请填写一个确切的 HTTPS 地址，或本机地址，例如 https://example.com。',
    known: '这个网站已经允许了。',
    full: '最多八个网站。想加新的，请先移除一个。',
    refused: '浏览器没有得到你的许可，所以没有添加。',
    added: '下次打开这个网站时开始生效。',
  },
};
const isChinese = navigator.language.startsWith('zh');
const texts = isChinese ? messages.zh : messages.en;

const slots = [1, 2, 3, 4, 5, 6, 7, 8].map((number) => `site-slot-${number}`);
const list = document.querySelector('ul');
const address = document.querySelector('input');
const status = document.querySelector('[role=status]');

const readSites = async () => (await chrome.storage.local.get({ sites: {} })).sites;
const permissionFor = (origin) => ({ origins: [`${origin}/*`] });

/** None for what is no address, for several at once, and for what anybody on the way could read. */
function originOf(text) {
  const isHere = /^(localhost|127\.0\.0\.1)\b/.test(text);
  const address = text.includes('://') ? text : `${isHere ? 'http' : 'https'}://${text}`;
  if (!URL.canParse(address)) return undefined;
  const { protocol, hostname, origin } = new URL(address);
  const isSafe = protocol === 'https:' || (protocol === 'http:' && ['localhost', '127.0.0.1'].includes(hostname));
  return isSafe && /^[\w.:[\]-]+$/.test(hostname) ? origin : undefined;
}

let sites = {};

async function draw() {
  sites = await readSites();
  list.replaceChildren(
    ...Object.entries(sites).map(([slot, origin]) => {
      const item = document.createElement('li');
      const button = document.createElement('button');
      button.textContent = texts.remove;
      button.setAttribute('aria-label', `${texts.remove} ${origin}`);
      button.onclick = () => remove(slot);
      item.append(origin, button);
      return item;
    }),
  );
}

async function allow() {
  const origin = originOf(address.value.trim());
  const slot = slots.find((slot) => !sites[slot]);
  if (!origin) return texts.invalid;
  if (Object.values(sites).includes(origin)) return texts.known;
  if (!slot) return texts.full;
  // The browser asks only when this comes at once after the click.
  if (!(await chrome.permissions.request(permissionFor(origin)))) return texts.refused;
  await chrome.storage.local.set({ sites: { ...(await readSites()), [slot]: origin } });
  address.value = '';
  return texts.added;
}

async function remove(slot) {
  const { [slot]: origin, ...others } = await readSites();
  await chrome.storage.local.set({ sites: others });
  await chrome.permissions.remove(permissionFor(origin));
  status.textContent = '';
  address.focus();
}

if (isChinese) {
  document.documentElement.lang = 'zh-CN';
  for (const element of document.querySelectorAll('[data-zh]')) element.textContent = element.dataset.zh;
}
document.querySelector('form').onsubmit = async (event) => {
  event.preventDefault();
  status.textContent = await allow();
};
chrome.storage.local.onChanged.addListener(draw);
void draw();
