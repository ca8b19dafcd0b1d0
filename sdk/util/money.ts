export const moneyFormatter = dollarFormatter(2);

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
