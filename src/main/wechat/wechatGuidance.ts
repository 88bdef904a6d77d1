import type { Language } from '../../shared/values.ts';

export type WechatGuidanceKind = 'no-model' | 'busy' | 'invalid' | 'timeout' | 'failed';

const texts: Readonly<Record<Language, Readonly<Record<WechatGuidanceKind, string>>>> = {
  zh: {
    'no-model':
      '这台电脑还没有配置可用的模型。请打开 Vantrel Pal 的“设置 → 模型服务”，测试并启用一个模型后，再从微信发消息给我。',
    busy: '我正在这台电脑上回复另一条消息。等这次回复结束后，再发给我吧。',
    invalid: '这条消息太长或格式不适合当前实验通道，请缩短后再试。',
    timeout: '这次思考超过了微信实验通道的等待时间，我先停下了。请稍后再试。',
    failed: '这次没能联系上模型。请确认电脑网络和模型配置后，再试一次。',
  },
  en: {
    'no-model':
      'No model is ready on this computer. Open Vantrel Pal Settings → Model Provider, test and enable a model, then message me again from WeChat.',
    busy: 'I am replying to another message on this computer. Please send yours again when that reply finishes.',
    invalid: 'This message is too long or unsupported by the current experiment. Shorten it and try again.',
    timeout: 'This reply exceeded the WeChat experiment time limit, so I stopped it. Please try again later.',
    failed: 'I could not reach the model this time. Check this computer’s network and model settings, then try again.',
  },
};

/** What the pet writes when it has no answer. */
export const wechatGuidanceText = (kind: WechatGuidanceKind, language: Language): string => texts[language][kind];
