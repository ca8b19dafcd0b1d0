export {
  KEY_RESOLUTION_STATES,
  type KeyResolution,
  type KeyResolutionState,
  KeyResolutions,
  keyResolutionSchema,
} from '../data/key-resolutions';
export {
  type AnchorFetcher,
  type AnchorOutcome,
  type ContestFetcher,
  getAnchorFetcher,
  getRegistryAnchor,
  type RegistryAnchor,
  setAnchorFetcher,
  setContestFetcher,
  setRegistryAnchor,
} from '../identity/anchor-hooks';
export * from '../identity/anchor-verdicts';
export * from './accept-recovery';
export {
  applyKeyContest,
  holdKeyContest,
  peekLocalKeyContest,
  setLocalKeyContest,
} from './contests';
export * from './presented-anchors';
export * from './presented-key';
export { identityRecoveryNoticesVar, type RecoveryNotice } from './recovery-notices';
export { DEFAULT_RECOVERY_DELAY_MS, recoveryDelayMs } from './recovery-wait';
export * from './rotated-away';
export { resolveUserRowChange, type UserRowChange } from './user-row-guard';
