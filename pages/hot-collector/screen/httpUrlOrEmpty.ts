export const httpUrlOrEmpty = (text: string): string => (/^https?:\/\//.test(text) ? text : '');
