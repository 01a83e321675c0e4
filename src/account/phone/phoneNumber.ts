/** The numbers of mobile phones, which alone get text messages. */
export function isValidMobileNumber(phone: string): boolean {
  return /^1[3-9]\d{9}$/.test(phone.trim());
}

/** "138****1234" for reading: "+86 138 **** 1234". What isn't a number stays as it is. */
export function formatMaskedPhone(text: string): string {
  const number = text.replaceAll(/\+86|\s/g, '');
  return number.length === 11 ? `+86 ${number.slice(0, 3)} **** ${number.slice(7)}` : text;
}
