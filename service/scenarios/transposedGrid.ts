import type { Scenario } from './Scenario';

/** A collage comes with its rows and columns swapped. */
export const transposedGrid: Scenario = {
  on: ['submit'],
  accepted(_task, _value, pictures) {
    for (const picture of pictures) {
      if (picture.grid) picture.grid = { rows: picture.grid.columns, columns: picture.grid.rows };
    }
  },
};
