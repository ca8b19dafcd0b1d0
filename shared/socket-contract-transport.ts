import type { IContractTransport } from '../sdk/contracts/types';
import { answerCalls, type CallSocket, isErrorAnswer, sendCall } from './socket-calls';

/** Carries contract traffic both ways over one socket, on the host's end and on a client's alike. */
export function socketIoContractTransport(socket: CallSocket): IContractTransport {
  return {
    async emit(channel, ...args) {
      const answer = await sendCall(socket, channel, args);
      if (isErrorAnswer(answer)) throw new Error(answer.error);
      return answer;
    },
    on: (channel, handler) => answerCalls(socket, channel, (args) => handler(...args)),
  };
}
