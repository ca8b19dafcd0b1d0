/** A date of which the year comes first or the month has its name. "3/4/2027" is in March here and in April there. */
const CLEAR_DATE = /^\W*\d{4}|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec/i;

/** Reads a date as people write it, maybe an invalid one. Answers `undefined` if its year or month is unclear. */
export function dateFromText(text: string): Date | undefined {
  const date = new Date(text);
  if (Number.isNaN(date.getTime())) return date;
  return CLEAR_DATE.test(text) && !lacksYear(text) ? date : undefined;
}

/** Whether the date text lacks a year: only then does an added one change its date. */
function lacksYear(text: string): boolean {
  return Date.parse(`${text} 2004`) > Date.parse(`${text} 2000`);
}
