/*
 * Answers GET /ping with status 200 and the text pong.
 */
import type { Service } from '../service';
import { answerText } from '../web-server';

export function servePing({ web }: Service): void {
  web.get('/ping', (response) => answerText(response, 200, 'pong'));
}
