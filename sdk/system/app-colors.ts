import type { AppNav } from './app-nav';

/** The order decides which colour an app gets: a change would recolour every app. */
export const APP_COLORS = [
  'blue',
  'teal',
  'red',
  'amber',
  'purple',
  'orange',
  'green',
  'pink',
  'violet',
  'slate',
] as const;
export type AppColor = (typeof APP_COLORS)[number];

const FNV_OFFSET_BASIS = 2166136261;
const FNV_PRIME = 16777619;

export function isAppColor(value: unknown): value is AppColor {
  return APP_COLORS.some((color) => color === value);
}

/** The colour that the app declares, else one that is the same on every device. */
export function resolveAppColor(
  packageId: string,
  { name, color }: Pick<AppNav, 'name'> & Partial<AppNav>,
): AppColor {
  if (isAppColor(color)) return color;
  return APP_COLORS[fnv1a(`${packageId}/${name}`) % APP_COLORS.length]!;
}

function fnv1a(text: string): number {
  let hash = FNV_OFFSET_BASIS;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  }
  return hash >>> 0;
}
