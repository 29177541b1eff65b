/** The address of a saved file whose format was unknown when it was saved, so that nothing can show it. */
export function isUnknownFormat(address: string): boolean {
  const encoded = /^orvx-local:\/\/preview\/((?:[\w-]{4})*(?:[\w-]{2,3})?)$/.exec(address)?.[1] ?? '';
  return atob(encoded.replaceAll('-', '+').replaceAll('_', '/')).endsWith('.bin');
}
