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
