/** Starts a download. Afterwards, the caller may delete the file. */
export async function offerDownload(file: Blob, name: string): Promise<void> {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([await file.arrayBuffer()], { type: file.type }));
  link.download = name;
  link.click();
  // The browser still needs the URL for a moment.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
