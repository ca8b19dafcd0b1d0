/*
 * Declares the contract by which a package has one of its own tools run later on the same device.
 * A caller passes a time and a tool to schedule, keeps the returned scheduleId and may hand it to
 * cancel, while list gives the ids back. The interface types the calls, and the definition below
 * describes the same three tools as data, so both must change together.
 */
import { orvelSystemPackageId, schedulerContractId } from '../../system/ids';
import { declareSystemContract, tool } from './declare';

export const SCHEDULER_CONTRACT_VERSION = 1;
export const schedulerProviderPackageId = orvelSystemPackageId;
/** The furthest ahead that a schedule may be set: 366 days. */
export const SCHEDULER_MAX_DELAY_MS = 31_622_400_000;

export interface SchedulerContract {
  tools: {
    schedule(input: ScheduleRequest): Promise<{ scheduleId: string }>;
    /**
     * A schedule that is not found gives cancelled as false in the result.
     */
    cancel(input: { scheduleId: string }): Promise<{ cancelled: boolean }>;
    list(): Promise<{ schedules: ListedSchedule[] }>;
  };
}

/**
 * The time is absolute, not a delay, so SCHEDULER_MAX_DELAY_MS has to be measured from the
 * present. The type is a plain number and cannot express that limit.
 */
export interface ScheduleRequest {
  /** Milliseconds since the epoch. */
  at: number;
  /**
   * This id, the version and the tool name together pick the tool, and the contract must be one
   * that the calling package provides.
   */
  contractId: string;
  version: number;
  toolName: string;
  /** The tool's argument. */
  payload?: unknown;
}

/**
 * Leaves the payload out, so a package that needs it again after scheduling must keep its own
 * copy.
 */
export interface ListedSchedule extends Omit<ScheduleRequest, 'payload'> {
  scheduleId: string;
}

export const getSchedulerContractDefinition = declareSystemContract(
  schedulerContractId,
  SCHEDULER_CONTRACT_VERSION,
  () => ({
    name: 'System Scheduler',
    description:
      "Device-local schedules that wake a package's own tool. They are not synchronised to other devices.",
    tools: [
      tool('schedule', "Run one of the calling package's own tools later, on this device.", {
        inputs: {
          'at: number': 'When the tool should run, in milliseconds since the epoch.',
          'contractId: id': 'A contract that the calling package provides.',
          'version: number': 'The version of that contract.',
          'toolName: string': 'The tool of that contract to run.',
          'payload?: any': 'A JSON value that is passed to the tool.',
        },
        outputs: { 'scheduleId: id': 'The id to pass to cancel.' },
      }),
      tool('cancel', 'Cancel a schedule that the calling package created.', {
        inputs: { 'scheduleId: id': 'The schedule to cancel.' },
        outputs: { 'cancelled: boolean': 'True when the schedule existed and was removed.' },
      }),
      tool('list', 'List the schedules that the calling package has on this device.', {
        outputs: {
          'schedules: object[]': 'Each with scheduleId, contractId, version, toolName and at.',
        },
      }),
    ],
  }),
);
