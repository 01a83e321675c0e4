import { hardPens } from './hardPens.ts';
import { pencils } from './pencils.ts';
import { softPens } from './softPens.ts';

/**
 * The brushes that come with the app, by folder and name, which make up their ids: "export_硬笔_钢笔". What a brush
 * leaves out has its default.
 */
export const builtInGroups: Readonly<Record<string, Readonly<Record<string, BuiltInBrush>>>> = {
  硬笔: hardPens,
  软笔: softPens,
  铅笔: pencils,
};

export type BuiltInBrush = Readonly<Record<string, string | number | boolean>>;
