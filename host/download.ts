/** Gives a file to the person as a browser does. Who calls may remove the file once this is done. */
export async function offerDownload(file: Blob, name: string): Promise<void> {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([await file.arrayBuffer()], { type: file.type }));
  link.download = name;
  link.click();
  // The browser needs the address until it has taken over.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
