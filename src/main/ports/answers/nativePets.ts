import { basename } from 'node:path';
import { z } from 'zod';
import { type NativePetActionResult, type NativePetOverview, nativePetErrorCodes } from '../../../shared/nativePets.ts';
import { petPackageId } from '../../../shared/schemas.ts';
import {
  nativePetInstallStates,
  nativePetSelectionStates,
  nativePetTargets,
  nativePetVerificationStates,
} from '../../../shared/values.ts';
import { count, ok } from './check.ts';

const petPackage = {
  id: petPackageId,
  displayName: z.string().max(120),
  description: z.string().max(1000),
  expectedVersion: z.string().max(80),
  installState: z.enum(nativePetInstallStates),
};

const surfaceStatus = <const Surface extends string>(surface: Surface) =>
  z.looseObject({
    surface: z.literal(surface),
    selection: z.enum(nativePetSelectionStates),
    verification: z.enum(nativePetVerificationStates),
    verifiedAt: z.string().max(80).nullable(),
  });

const [chatgptApp, codexCli, chatgptWeb] = nativePetTargets;

/** Loose objects: fields that are unknown here pass too. */
export const nativePetOverview: z.ZodType<NativePetOverview> = z.looseObject({
  schemaVersion: z.literal(2),
  selectedPetId: petPackageId,
  packages: z.array(z.looseObject({ ...petPackage, backupAvailable: z.undefined().optional() })).max(64),
  package: z.looseObject({ ...petPackage, backupAvailable: z.boolean() }),
  surfaces: z.strictObject({
    [chatgptApp]: surfaceStatus(chatgptApp),
    [codexCli]: surfaceStatus(codexCli),
    [chatgptWeb]: surfaceStatus(chatgptWeb),
  }),
  webAsset: z.looseObject({
    fileName: z
      .string()
      .max(255)
      .refine((name) => name === basename(name)),
    version: z.string().max(80),
    sizeBytes: count,
    available: z.boolean(),
  }),
});

export const nativePetResult: z.ZodType<NativePetActionResult> = z.union([
  z.looseObject({ ok, overview: nativePetOverview, errorCode: z.undefined().optional() }),
  z.looseObject({ ok: z.literal(false), overview: nativePetOverview, errorCode: z.enum(nativePetErrorCodes) }),
]);

export const bareFileName = z
  .string()
  .regex(/^[^/\\]{1,255}$/)
  .refine((name) => name === basename(name));
