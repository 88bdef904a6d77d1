/*
 * Supplies the wording for the support page: the contact cards, the version line and the update
 * messages. Update messages are functions where they carry a version, a progress or an error, and
 * `updateStatusText` picks the one that fits the state. Values arrive as finished strings, so
 * rounding and units are settled before they get here.
 */
import type { Language } from '../../../../shared/values.ts';

/**
 * The card texts come in sets, with kicker, heading, description, QR alt text and caption for one
 * contact. `wechatSafety` is shown below the e-mail address and warns against sending keys or full
 * logs.
 */
const zh = {
  stickerKicker: '微信表情',
  stickerHeading: '绒绒团表情包',
  stickerDesc: '绒绒团的几套表情包已经上线，更多还在路上。扫码或打开表情详情，再进入作者主页就能看到全部。',
  stickerQrAlt: '绒绒团微信表情包二维码',
  stickerQrCaption: '使用微信扫一扫添加表情包',
  stickerPcEntryButton: '在电脑上打开表情详情 ↗',
  channelsKicker: '内容动态',
  channelsHeading: '视频号',
  channelsDesc: '扫码关注 Vantrel Pal 视频号，看绒绒团的桌宠日常、产品演示和新内容。',
  channelsQrAlt: 'Vantrel Pal 视频号二维码',
  channelsQrCaption: '使用微信扫一扫关注视频号',
  humanSupportKicker: '人工支持',
  wechatHeading: '微信客服',
  wechatDesc: '安装、模型配置或日常使用遇到问题时，可以扫码添加客服微信，也可以写邮件。',
  emailLabel: '客服邮箱：',
  wechatSafety: '为保护账号安全，请勿发送 API Key、包含密钥的配置文件或未经脱敏的完整日志。',
  wechatQrAlt: 'Vantrel Pal 客服微信二维码',
  wechatQrCaption: '使用微信扫一扫添加客服',
  versionDiagHeading: '版本与诊断',
  // Adds the "v" itself, so the version is passed without one: '1.2.0' gives "当前版本 v1.2.0".
  currentVersion: (version: string) => `当前版本 v${version}`,
  checkingButton: '检查中…',
  checkUpdateButton: '检查更新',
  openLogsButton: '打开诊断日志',
  restartUpdateButton: '重启并更新',
  updateChecking: '正在检查更新…',
  updateAvailable: (version: string) => `发现新版本 v${version}，正在后台下载…`,
  updateNotAvailable: '已是最新版本 ✓',
  // The percent sign is added here, while the sizes bring their unit: '42', '12.6MB' and '30.0MB'
  // give "下载中 42%（12.6MB / 30.0MB）".
  updateDownloading: (percent: string, transferred: string, total: string) =>
    `下载中 ${percent}%（${transferred} / ${total}）`,
  // Quotes the label in `restartUpdateButton`; if that changes, this sentence must change with it.
  updateDownloaded: (version: string) => `v${version} 已下载，点「重启并更新」即可安装。`,
  // The message is inserted as it comes, so it may be in another language than the text around it.
  updateError: (message: string) => `更新出错：${message}`,
};

/**
 * Not a literal translation: the English support text puts e-mail first and calls the WeChat code
 * optional, while the Chinese one leads with the code.
 */
const en: typeof zh = {
  stickerKicker: 'WeChat stickers',
  stickerHeading: 'Vantrel Pal Sticker Pack',
  stickerDesc:
    "Several sticker packs of Vantrel Pal are out, and more are coming. Scan the code or open the details; the creator's profile lists them all.",
  stickerQrAlt: 'Vantrel Pal WeChat sticker pack QR code',
  stickerQrCaption: 'Scan with WeChat to add the sticker pack',
  stickerPcEntryButton: 'Open sticker details ↗',
  channelsKicker: 'Follow along',
  channelsHeading: 'WeChat Channels',
  channelsDesc:
    'Scan to follow the Vantrel Pal video channel for everyday moments of the desk pet, product demos and new content.',
  channelsQrAlt: 'Vantrel Pal WeChat Channels QR code',
  channelsQrCaption: 'Scan with WeChat to follow',
  humanSupportKicker: 'Human support',
  wechatHeading: 'Contact Support',
  wechatDesc: 'E-mail is the best way to reach support. The WeChat code is one more channel.',
  emailLabel: 'Support email: ',
  wechatSafety:
    'To keep your account safe, never send your API key, config files containing keys, or unredacted full logs.',
  wechatQrAlt: 'Vantrel Pal WeChat support QR code',
  wechatQrCaption: 'Scan with WeChat (optional)',
  versionDiagHeading: 'Version & Diagnostics',
  currentVersion: (version: string) => `Current version v${version}`,
  checkingButton: 'Checking…',
  checkUpdateButton: 'Check for updates',
  openLogsButton: 'Open diagnostic logs',
  restartUpdateButton: 'Restart & Update',
  updateChecking: 'Checking for updates…',
  updateAvailable: (version: string) => `New version v${version} found, downloading in the background…`,
  updateNotAvailable: "You're on the latest version ✓",
  updateDownloading: (percent: string, transferred: string, total: string) =>
    `Downloading ${percent}% (${transferred} / ${total})`,
  // Repeats the English button label "Restart & Update" word for word, so the two have to be
  // edited together.
  updateDownloaded: (version: string) => `v${version} downloaded — click "Restart & Update" to install.`,
  updateError: (message: string) => `Update error: ${message}`,
};

/**
 * The support page reads its language's entry as `support` from `useTexts`.
 */
export const supportTexts: Readonly<Record<Language, typeof zh>> = { zh, en };
