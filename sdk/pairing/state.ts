/*
 * Describes the state of a pairing ceremony as plain data that can be validated, and tells which
 * phases end it. Only the phase is required.
 */
import { z } from 'zod';
import { zodPeerId } from '../orm/schema/field-schemas';
import { pairingDevicePresentationSchema, pairingRoleSchema, pairingTimeSchema } from './elements';

/**
 * Bounds the notice and the error; a longer text makes the whole state fail to parse, it is not
 * cut.
 */
export const DEVICE_PAIRING_MAX_TEXT_LENGTH = 256;

export const devicePairingPhaseSchema = z.enum([
  'idle',
  'showing-code',
  'connecting',
  'authenticating',
  'waiting-for-approval',
  'transferring',
  'complete',
  'rejected',
  'error',
]);
export type PairingPhase = z.infer<typeof devicePairingPhaseSchema>;

/** What a ceremony publishes to the screens. */
export const devicePairingStateSchema = z.strictObject({
  sessionId: zodPeerId.optional(),
  role: pairingRoleSchema.optional(),
  phase: devicePairingPhaseSchema,
  expiresAt: pairingTimeSchema.optional(),
  remoteDevice: pairingDevicePresentationSchema.optional(),
  code: z.string().max(128).optional(),
  notice: z.string().max(DEVICE_PAIRING_MAX_TEXT_LENGTH).optional(),
  error: z.string().max(DEVICE_PAIRING_MAX_TEXT_LENGTH).optional(),
});
export type PairingState = z.infer<typeof devicePairingStateSchema>;

/**
 * 'idle' gives false: it means that nothing has ended. A new final phase must be added here as
 * well as to the enum.
 */
export function isPairingOver(phase: PairingPhase): boolean {
  return phase === 'complete' || phase === 'rejected' || phase === 'error';
}
