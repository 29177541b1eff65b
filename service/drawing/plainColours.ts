/** The flat colours of plain results: output 1, or the first tile of a collage, has the first, and so on. */
export const plainColours = [
  '#d94f3d',
  '#3d7bd9',
  '#3da35d',
  '#e0a92e',
  '#8a4fd0',
  '#2fb3b3',
  '#d0588f',
  '#6b7a2f',
  '#a3623a',
  '#4a5a8c',
  '#8fbf4d',
  '#5c5c5c',
];
