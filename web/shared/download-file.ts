const ADDRESS_LIFE_MS = 1_000;

/**
 * Saves one of the host's downloads: with the desktop application where it runs, which tells when it is done, else as the
 * browser does. A refusal of the host ends there as a failed download; following the address would leave the workbench.
 */
export async function downloadFile(address: string): Promise<void> {
  const { orbanquelDesktop } = window;
  if (orbanquelDesktop) {
    await orbanquelDesktop.download(address);
    return;
  }
  const link = document.createElement('a');
  link.href = address;
  link.download = '';
  link.click();
}

/** Saves a text that the page made as a file. */
export function saveText(name: string, text: string, type = 'text/plain'): void {
  const address = URL.createObjectURL(new Blob([text], { type: `${type};charset=utf-8` }));
  const link = document.createElement('a');
  link.href = address;
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), ADDRESS_LIFE_MS);
}
