/** Only mobile numbers can receive SMS. */
export function isValidMobileNumber(phone: string): boolean {
  return /^1[3-9]\d{9}$/.test(phone.trim());
}

/** Formats "138****1234" as "+86 138 **** 1234". Leaves anything else unchanged. */
export function formatMaskedPhone(text: string): string {
  const number = text.replaceAll(/\+86|\s/g, '');
  return number.length === 11 ? `+86 ${number.slice(0, 3)} **** ${number.slice(7)}` : text;
}
