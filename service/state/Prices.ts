import { type Hundredths, toHundredths, toPoints } from './points';

export type Tier = '1K' | '2K' | '4K';

/** Points for one picture, by model and tier. */
const startPrices: Record<string, Record<Tier, number>> = {
  image_gpt_2_5: { '1K': 1, '2K': 1.5, '4K': 2 },
  image_gpt: { '1K': 0.8, '2K': 0.8, '4K': 0.8 },
  image_nanoBanana2: { '1K': 0.8, '2K': 1, '4K': 1.6 },
  image_nanoBanana2_1: { '1K': 0.9, '2K': 1.2, '4K': 1.8 },
  image_vessa2_5: { '1K': 1, '2K': 1.2, '4K': 1.8 },
};

export class Prices {
  private readonly table = structuredClone(startPrices);

  knows(model: string): boolean {
    return model in this.table;
  }

  of(model: string, tier: Tier, pictures: number): Hundredths {
    return toHundredths(this.table[model]?.[tier] ?? 1) * pictures;
  }

  /** Half a point for OMNI, as the pages estimate, and one for other videos, until the model's 1K price is changed. */
  perSecond(model: string): Hundredths {
    return model === 'video_google_omni' && !this.knows(model) ? toHundredths(0.5) : this.of(model, '1K', 1);
  }

  /** New points for one picture; tiers that are not named keep theirs. */
  change(model: string, tiers: Partial<Record<Tier, number>>): void {
    this.table[model] = { ...(this.table[model] ?? { '1K': 1, '2K': 1, '4K': 1 }), ...tiers };
  }

  /** Makes a model dearer by a fifth of a point. */
  raise(model: string): void {
    for (const tier of ['1K', '2K', '4K'] as const) {
      this.change(model, { [tier]: toPoints(this.of(model, tier, 1) + 20) });
    }
  }
}
