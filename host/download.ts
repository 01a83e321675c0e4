/** Gives a file to the person as a browser does. */
export function offerDownload(file: Blob, name: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.click();
  // The browser needs the address until it has taken over.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
