import type { Connection } from '../../sdk/device-links/connection';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';

export interface AttemptStart {
  direction: 'incoming' | 'outgoing';
  reason: string;
  path: string;
  address?: string;
  deviceId?: string;
}

/** "abandoned" was given up on purpose, such as a dial that found a device already connected. */
export type AttemptOutcome = 'pending' | 'connected' | 'failed' | 'abandoned';

export interface ConnectionAttempt extends AttemptStart {
  readonly startedAt: number;
  readonly stages: { stage: string; afterMs: number }[];
  outcome: AttemptOutcome;
  durationMs?: number;
  error?: string;
}

export interface MeshSnapshot {
  /** The most recent, oldest first. */
  attempts: ConnectionAttempt[];
  /** How all attempts since the start have ended. */
  outcomeCounts: Record<Exclude<AttemptOutcome, 'pending'>, number>;
  /** How long the kept attempts took that connected. */
  connectMs: { median?: number; p95?: number };
  discoveryBroadcasts: number;
}

const MAX_KEPT_ATTEMPTS = 500;

/** A bounded record of how connections came about, for the troubleshooter. */
export class MeshMetrics {
  readonly #attempts: ConnectionAttempt[] = [];
  readonly #outcomeCounts = { connected: 0, failed: 0, abandoned: 0 };
  #discoveryBroadcasts = 0;

  begin(start: AttemptStart): ConnectionAttempt {
    const attempt: ConnectionAttempt = {
      ...start,
      startedAt: Date.now(),
      stages: [],
      outcome: 'pending',
    };
    if (this.#attempts.push(attempt) > MAX_KEPT_ATTEMPTS) this.#attempts.shift();
    return attempt;
  }

  stage(attempt: ConnectionAttempt, stage: string): void {
    if (attempt.outcome !== 'pending') return;
    attempt.stages.push({ stage, afterMs: Date.now() - attempt.startedAt });
  }

  /** Lets the connection's handshake decide the attempt. Takes its `onHandshakeObserved`. */
  bind(connection: Connection, attempt: ConnectionAttempt): void {
    // The server's handshake ends the attempt. A client has yet to rate the server then, so its dialler does that.
    const isServer = attempt.direction === 'incoming';
    connection.onHandshakeObserved = (stage, error) => {
      this.stage(attempt, stage);
      if (stage === 'failed') return this.settle(attempt, 'failed', error);
      attempt.deviceId = connection.remoteDeviceInfo.deviceId;
      if (isServer) this.settle(attempt, 'connected');
    };
    if (isServer) connection.onEnded(() => this.settle(attempt, 'abandoned'));
  }

  /** Notes how an attempt has ended. Only its first outcome counts. */
  settle(
    attempt: ConnectionAttempt,
    outcome: Exclude<AttemptOutcome, 'pending'>,
    error?: unknown,
  ): void {
    if (attempt.outcome !== 'pending') return;
    attempt.outcome = outcome;
    attempt.durationMs = Date.now() - attempt.startedAt;
    if (error !== undefined) attempt.error = cutOutsideText(errorMessage(error));
    this.#outcomeCounts[outcome]++;
  }

  countDiscoveryBroadcast(): void {
    this.#discoveryBroadcasts++;
  }

  snapshot(limit = 50): MeshSnapshot {
    const durations = this.#attempts
      .flatMap(({ outcome, durationMs = 0 }) => (outcome === 'connected' ? durationMs : []))
      .sort((a, b) => a - b);
    const percentile = (share: number) => durations[Math.floor(durations.length * share)];
    return {
      attempts: structuredClone(limit > 0 ? this.#attempts.slice(-limit) : []),
      outcomeCounts: { ...this.#outcomeCounts },
      connectMs: { median: percentile(0.5), p95: percentile(0.95) },
      discoveryBroadcasts: this.#discoveryBroadcasts,
    };
  }
}
