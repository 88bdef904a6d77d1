/** Texts of the pet's page. */

import type { SurfaceConfidence } from '../agentRuntime.ts';
import type { Language, PetAction } from '../values.ts';
import { agentSourceLabel } from './agentSources.ts';

/** States of an agent that the user is told about. */
export type AgentNoticeStatus = 'ready' | 'blocked' | 'needs_input';

/**
 * Model for the English table: PetTexts is derived from it, so keys and parameters are decided
 * here.
 */
const zh = {
  tapFallback: '在呢，这一下收到啦。',
  // Builds the three sentences and picks one by status. Only a count of exactly 1 gets the
  // singular wording. A status added to AgentNoticeStatus needs a sentence here and in en, or the
  // lookup no longer type-checks.
  agentRuntimeNotice: (status: AgentNoticeStatus, count: number) =>
    ({
      ready: count === 1 ? '这一轮完成啦，可以回来看看。' : '这些会话都完成啦，可以回来看看。',
      blocked: count === 1 ? '它好像卡住了，需要你看一眼。' : '这些会话遇到阻碍了，需要你看一眼。',
      needs_input: count === 1 ? '轮到你处理啦，去看看吧。' : '有几个会话在等你处理，去看看吧。',
    })[status],
  agentRuntimeStatusLabel: (status: AgentNoticeStatus) =>
    ({ ready: '已完成', blocked: '遇到阻碍', needs_input: '需要你' })[status],
  // Fixes the language, so whoever holds one of these tables need not pass it along.
  agentRuntimeSourceLabel: (source: string, confidence: SurfaceConfidence) =>
    agentSourceLabel(source, confidence, 'zh'),
  agentRuntimeSessionLabel: (n: string) => `会话 ${n}`,
  // The flag chooses the noun being counted: 3 with false gives '3 个来源', with true '3 个会话'.
  agentRuntimeGroupLabel: (count: number, areSessions: boolean) => `${count} 个${areSessions ? '会话' : '来源'}`,
  agentPetActionStatus: '互动',
  // A lookup by action instead of a chain of conditions, so that a PetAction without a reply shows
  // up as a type error.
  agentPetActionReply: (action: PetAction) =>
    ({
      greet: '收到，打个招呼～',
      start_work: '好，一起开工！',
      celebrate: '完成啦，庆祝一下！',
      check_in: '在呢，叫我就会回应。',
      rest: '好，先休息一下吧。',
    })[action],
  greeting: (name: string) => `嗨，我是${name}～ 有什么可以帮你的吗？`,
  thinking: '思考中…',
  proactiveHint: '想说的话，可以直接回复我。',
  proactiveDismiss: '知道啦',
  proactiveCompactLabel: '有一条主动问候，点击展开',
  proactiveLike: '喜欢',
  proactiveDislike: '不太喜欢',
  proactiveLiked: '已喜欢',
  proactiveLessLikeThis: '会少说这类',
  proactiveUndo: '撤销',
  proactiveFeedbackFailed: '偏好没有保存，请再试一次。',
  proactiveLikeAria: '喜欢这条问候',
  proactiveDislikeAria: '不太喜欢这条问候',
  proactiveUndoAria: '撤销刚才的反馈',
  dismissBubble: '收起气泡',
  reminderTitle: '提醒时间到了',
  reminderUnreadable: '提醒正文暂时无法读取，请到“我的提醒”中查看。',
  reminderDone: '完成',
  reminderSnooze: '10 分钟后提醒',
  reminderCancelFuture: '取消后续提醒',
  reminderActionFailed: '操作失败，请再试一次。',
  desktopArchiveDropHint: '放手交给我收纳',
  // The renamed items are part of the moved ones: 3 and 2 mean three items in the folder, two of
  // them under a new name, not five.
  desktopArchiveSuccess: (moved: number, folder: string, renamed: number) => {
    // The clause brings its own leading comma, so the sentence stays well formed when nothing was
    // renamed and the clause is empty.
    const extra = renamed > 0 ? `，其中 ${renamed} 项为避免覆盖自动改了名` : '';
    return `收好啦！已把 ${moved} 项放进桌面的「${folder}」${extra}。`;
  },
  // Here the numbers do not overlap, unlike in desktopArchiveSuccess: 3 moved and 1 failed make
  // four items in all.
  desktopArchivePartial: (moved: number, failed: number, folder: string) =>
    `已收好 ${moved} 项到「${folder}」，另有 ${failed} 项没有移动，请检查文件是否正在使用。`,
  desktopArchiveInvalidSource: '只能收纳桌面上的文件或文件夹，不会移动其他位置的内容。',
  // The number is the limit for one drop, not how many items were dropped.
  desktopArchiveTooManyItems: (n: number) => `一次最多收纳 ${n} 项，请分批拖给我。`,
  desktopArchiveDestinationUnavailable: (folder: string) => `桌面上的「${folder}」不是可用文件夹，没有移动任何内容。`,
  desktopArchiveMoveFailed: '收纳失败，文件可能正在使用或系统拒绝了移动。',
  updateReady: (version: string) => `🎉 新版本 v${version} 下载好啦，重启就生效～`,
  updateRestart: '重启更新',
  updateLater: '稍后',
  firstRunGuide: '你好，我是绒绒团。拖动我换位置，点我互动，右键查看更多；设置里还能认识莓果果。',
  firstRunGuideAction: '选择角色',
  firstRunGuideDismiss: '先随便看看',
  brindelGuide: '莓果果来串门啦。你可以在「设置 → 宠物」中随时切换，两个角色的名字会分别保存。',
  brindelGuideAction: '去看看',
  brindelGuideDismiss: '知道了',
  stop: '停止',
  copyReply: '复制',
  copied: '✓ 已复制',
  sendTitle: '发送',
  openComposer: '和我聊天（右键宠物打开更多）',
  closeComposer: '收起输入框',
  inputPlaceholder: (name: string) => `和${name}说点什么…`,
  petImageAlt: '桌面宠物',
  shotPutHint: '左右选方向 · 向下拉紧引力膜 · 松手弹向深处',
  burrowHint: '移动鼠标选择出口 · 松手钻进桌面',
  bubbleDriftHint: '移动鼠标送一阵风 · 松手让泡泡漂走',
  paperPlaneHint: '移动鼠标画一段航线 · 松手起飞兜风',
  // Addresses the pet, not the user like the texts around it: it states the new name and asks for
  // one sentence of greeting in the pet's own voice. The name is inserted unchanged.
  introducePrompt: (name: string) =>
    `（系统提示）你的名字现在改叫「${name}」。请用你的语气，用一句话重新跟主人打个招呼并做个简短自我介绍。`,
};

export type PetTexts = typeof zh;

/**
 * The annotation gives the arrow functions their parameter types, which is why none are written
 * below. Parameters match by position, not by name: swapping moved and failed in
 * desktopArchivePartial would still compile, since both are numbers, and would report the wrong
 * counts.
 */
const en: PetTexts = {
  tapFallback: 'Right here. Got that tap.',
  // Same split as in zh: 'blocked' with 1 speaks of "it", with 2 of "those sessions".
  agentRuntimeNotice: (status, count) =>
    ({
      ready: count === 1 ? 'This round is done. Come take a look.' : 'Those sessions are all done. Come take a look.',
      blocked:
        count === 1
          ? 'It looks stuck. Take a look when you can.'
          : 'Those sessions hit a blocker. Take a look when you can.',
      needs_input: count === 1 ? 'It’s your turn. Take a look.' : 'A few sessions are waiting for you.',
    })[status],
  agentRuntimeStatusLabel: (status) => ({ ready: 'Done', blocked: 'Blocked', needs_input: 'Needs you' })[status],
  agentRuntimeSourceLabel: (source, confidence) => agentSourceLabel(source, confidence, 'en'),
  agentRuntimeSessionLabel: (n) => `Session ${n}`,
  agentRuntimeGroupLabel: (count, areSessions) => `${count} ${areSessions ? 'sessions' : 'sources'}`,
  agentPetActionStatus: 'Interaction',
  agentPetActionReply: (action) =>
    ({
      greet: "Got it. Hi, I'm right here.",
      start_work: "All right, let's get started!",
      celebrate: 'Done — time to celebrate!',
      check_in: "I'm here whenever you call.",
      rest: "All right, let's take a break.",
    })[action],
  greeting: (name) => `Hi, I'm ${name}~ What can I help you with?`,
  thinking: 'Thinking…',
  proactiveHint: 'You can reply if you feel like it.',
  proactiveDismiss: 'Got it',
  proactiveCompactLabel: 'A proactive greeting is waiting; click to expand',
  proactiveLike: 'Like',
  proactiveDislike: 'Not for me',
  proactiveLiked: 'Liked',
  proactiveLessLikeThis: 'I’ll show less like this',
  proactiveUndo: 'Undo',
  proactiveFeedbackFailed: 'Your preference wasn’t saved. Please try again.',
  proactiveLikeAria: 'Like this greeting',
  proactiveDislikeAria: 'Say this greeting is not for me',
  proactiveUndoAria: 'Undo this feedback',
  dismissBubble: 'Close bubble',
  reminderTitle: 'Reminder due',
  reminderUnreadable: 'The reminder text is temporarily unavailable. Check My Reminders.',
  reminderDone: 'Done',
  reminderSnooze: 'Remind me in 10 min',
  reminderCancelFuture: 'Cancel future reminders',
  reminderActionFailed: 'That action failed. Please try again.',
  desktopArchiveDropHint: 'Release to file this',
  desktopArchiveSuccess: (moved, folder, renamed) => {
    // Starts with its own semicolon and names no noun after the number, so it needs no plural
    // form.
    const extra = renamed > 0 ? `; renamed ${renamed} to avoid overwriting` : '';
    // Only 1 drops the plural s; 0 would read '0 items'. With 3, 'Box' and 2 the result is 'Filed
    // 3 items into "Box" on the Desktop; renamed 2 to avoid overwriting.'
    return `Filed ${moved} item${moved === 1 ? '' : 's'} into "${folder}" on the Desktop${extra}.`;
  },
  // Only the moved count is followed by a noun, so only it needs the plural check.
  desktopArchivePartial: (moved, failed, folder) =>
    `Filed ${moved} item${moved === 1 ? '' : 's'} into "${folder}"; ${failed} could not be moved. Check whether they are in use.`,
  desktopArchiveInvalidSource: 'I can only file items located directly on the Desktop. Nothing else was moved.',
  desktopArchiveTooManyItems: (n) => `I can file up to ${n} items at a time. Please split this into smaller batches.`,
  desktopArchiveDestinationUnavailable: (folder) =>
    `"${folder}" on the Desktop is not an available folder. Nothing was moved.`,
  desktopArchiveMoveFailed: 'I could not file that item. It may be in use or the system denied the move.',
  // Adds the v itself, as in zh, so the version has to come without one.
  updateReady: (version) => `🎉 v${version} is downloaded, restart to apply~`,
  updateRestart: 'Restart now',
  updateLater: 'Later',
  firstRunGuide:
    "Hi, I'm Little Tuftling. Drag me to move, tap me to interact, or right-click for more. You can also meet Brindel in Settings.",
  firstRunGuideAction: 'Choose a character',
  firstRunGuideDismiss: 'Look around first',
  brindelGuide: 'Brindel has stopped by. Switch anytime in Settings → Pet; each character keeps a separate name.',
  brindelGuideAction: 'Have a look',
  brindelGuideDismiss: 'Got it',
  stop: 'Stop',
  copyReply: 'Copy',
  copied: '✓ Copied',
  sendTitle: 'Send',
  openComposer: 'Chat with me (right-click the pet for more)',
  closeComposer: 'Hide the input box',
  inputPlaceholder: (name) => `Say something to ${name}…`,
  petImageAlt: 'Desktop pet',
  shotPutHint: 'Aim sideways · pull down the gravity membrane · release into depth',
  burrowHint: 'Move to choose an exit · release to burrow',
  bubbleDriftHint: 'Move to send a breeze · release to drift',
  paperPlaneHint: 'Move to draw a route · release to take off',
  // Has to ask for the same things as the Chinese prompt, a greeting and a short introduction in
  // one sentence, or the pet would behave differently by language.
  introducePrompt: (name) =>
    `(System note) Your name is now "${name}". In your own voice, greet your owner again in one sentence and give a brief self-introduction.`,
};

/**
 * The tables contain functions, which structured cloning refuses. Pass the language between
 * processes and look the table up on each side, rather than sending a table.
 */
export const petTexts: Readonly<Record<Language, PetTexts>> = { zh, en };
