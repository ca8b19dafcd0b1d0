let twoDigitFormatter: Intl.NumberFormat | undefined;

/** Made at its first use: the first formatter of a process loads the locale data, which is slow. */
export const moneyFormatter: Intl.NumberFormat = new Proxy(
  Object.create(Intl.NumberFormat.prototype),
  {
    get(_target, name) {
      twoDigitFormatter ??= dollarFormatter(2);
      const member = Reflect.get(twoDigitFormatter, name);
      return typeof member === 'function' ? member.bind(twoDigitFormatter) : member;
    },
  },
);

export function formatMoney(amount: number, digits = 2): string {
  return (digits === 2 ? moneyFormatter : dollarFormatter(digits)).format(amount);
}

function dollarFormatter(digits: number): Intl.NumberFormat {
  return new Intl.NumberFormat('en-US', {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
}
