export interface Product {
  isModel?: true;
  /** Words in a prompt that ask for it. */
  words: RegExp;
  scenes: string[];
  /** Those whose sides can be drawn out to a landscape. */
  landscapes: string[];
  /** The same on white. */
  cutouts: string[];
}

const tumbler: Product = {
  words: /杯|保温|水壶|吸管|户外|露营|cup|tumbler|flask/i,
  scenes: [
    'stack-tumbler',
    'beach-tumbler',
    'stone-tumbler',
    'shelf-tumbler',
    'ring-tumbler',
    'tumbler',
    'stack-flask',
    'beach-steel',
    'stone-pink',
  ],
  landscapes: ['ring-tumbler', 'stack-tumbler', 'stack-flask'],
  cutouts: ['w-tumbler'],
};
const skincare: Product = {
  words: /护肤|精华|面霜|乳液|美妆|化妆|香水|洗面|防晒|瓶|serum|cream|skin/i,
  scenes: ['arch', 'pearls', 'leaf', 'window', 'slabs', 'jar', 'tube'],
  landscapes: ['hero', 'tube', 'arch', 'white'],
  cutouts: ['w-bottle', 'w-jar', 'w-tube'],
};

/** The model's picture in a pose, dressed in `garment-GARMENT`. */
export const modelWearing = (garment: string, figure: string): string =>
  `poses/model-${figure}${garment === 'dress' ? '' : `-${garment}`}`;

const figures = ['walk', 'hands-on-hips', 'hand-to-hair', 'holding-bag', 'crossed-arms', 'lean', 'stand'];

export function modelsIn(garment: string): Product {
  const scenes = figures.map((figure) => modelWearing(garment, figure));
  return { isModel: true, words: /换装|上身图/, scenes, landscapes: scenes, cutouts: ['w-knit'] };
}

/** What the pictures show; the first product whose words are met is taken. */
export const products: Product[] = [
  modelsIn('dress'),
  {
    words: /茶|马克|陶|壶|咖啡|mug|tea/i,
    scenes: ['mug'],
    landscapes: ['w-mug', 'w-pot'],
    cutouts: ['w-mug'],
  },
  {
    words: /耳机|音箱|数码|手机|headphone/i,
    scenes: ['phones'],
    landscapes: ['phones'],
    cutouts: ['w-phones'],
  },
  { words: /灯|lamp/i, scenes: ['lamp'], landscapes: ['lamp'], cutouts: ['w-lamp'] },
  {
    words: /毛衣|针织|毛线|knit|sweater/i,
    scenes: ['garment', 'oat', 'garment2', 'talk'],
    landscapes: ['garment', 'garment2', 'oat'],
    cutouts: ['w-knit'],
  },
  {
    words: /衣|裙|裤|衫|服装|穿|外套|模特|dress|shirt|coat/i,
    scenes: ['coat', 'sport', 'kid', 'oat', 'garment', 'garment2', 'talk'],
    landscapes: ['coat', 'oat', 'garment'],
    cutouts: ['w-knit'],
  },
  tumbler,
  skincare,
];

/** For prompts that name none of them. */
export const anyProduct: Product[] = [tumbler, skincare];
