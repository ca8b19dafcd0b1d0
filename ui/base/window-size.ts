/*
 * Keeps the window's inner size in observables, renewed on resize; `isDesktop` follows the width,
 * false at 992 and true at 993.
 */
import { computed, observable } from '../../sdk/events/observable';

const PHONE_MAX_WIDTH_PX = 992;

export const windowWidth = observable(window.innerWidth);
export const windowHeight = observable(window.innerHeight);
export const isDesktop = computed(() => windowWidth() > PHONE_MAX_WIDTH_PX);

window.addEventListener('resize', () => {
  windowWidth(window.innerWidth);
  windowHeight(window.innerHeight);
});
