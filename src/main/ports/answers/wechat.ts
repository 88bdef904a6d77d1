import { z } from 'zod';
import { wechatErrorCodes } from '../../../shared/errors.ts';
import type { WechatExperimentStatus, WechatPairingResult, WechatQrCode } from '../../../shared/wechat.ts';
import { checks, count, ok, time } from './check.ts';

const cycle = {
  received: count,
  replied: count,
  modelReplies: count,
  guidanceReplies: count,
  duplicates: count,
  skipped: count,
  deliveryUncertain: count,
};

export const wechatStatus = checks<WechatExperimentStatus>()(
  z.strictObject({
    state: z.enum(['disconnected', 'locked', 'consent-required', 'pairing', 'connected', 'error']),
    consentVersion: count.nullable(),
    modelReady: z.boolean(),
    pairingState: z.enum(['awaiting-scan', 'scanned', 'verify-required']).optional(),
    qrExpiresAt: count.optional(),
    connectedAt: time.optional(),
    runTotals: z.strictObject({ ...cycle, nonEmptyCycles: count, startedAt: time }).optional(),
    lastCycle: z.strictObject({ ...cycle, completedAt: time }).optional(),
    errorCode: z.enum(wechatErrorCodes).optional(),
    diagnosticCode: z.string().min(1).max(512).optional(),
  }),
);

const wechatRefusal = z.strictObject({
  ok: z.literal(false),
  errorCode: z.enum(wechatErrorCodes),
  status: wechatStatus,
});

export const wechatResult: z.ZodType<WechatPairingResult> = z.union([
  z.strictObject({ ok, status: wechatStatus }),
  wechatRefusal,
]);

export const wechatQrResult = checks<WechatPairingResult<WechatQrCode>>()(
  z.union([
    z.strictObject({
      ok,
      status: wechatStatus,
      qrImageDataUrl: z
        .string()
        .max(1_048_576)
        .regex(/^data:image\/png;base64,[A-Za-z\d+/=]+$/),
    }),
    wechatRefusal,
  ]),
);
