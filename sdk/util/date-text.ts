/** Reads a date as people write it, maybe an invalid one. Answers `undefined` if only the year is missing. */
export function dateFromText(text: string): Date | undefined {
  const date = new Date(text);
  if (Number.isNaN(date.getTime())) return date;
  const lacksYear = takesYear(text) || takesYear(`${text} 1`); // a lone "3" is the first of March
  return lacksYear ? undefined : date;
}

/** Whether the date text lacks a year: only then does an added one change its date. */
function takesYear(text: string): boolean {
  return Date.parse(`${text} 2004`) > Date.parse(`${text} 2000`);
}
