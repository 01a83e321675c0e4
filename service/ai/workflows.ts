/** An effect that the app offers. */
export interface Workflow {
  readonly id: string;
  readonly name: string;
  /** 1 works on the whole picture, 2 on the selection, 3 takes reference pictures, too. */
  readonly taskType: 1 | 2 | 3;
  readonly realTimeDrawSupported: boolean;
  readonly defaultPrompt: string;
  /** The initial strength, 0 to 1. */
  readonly denoise: number;
  readonly generationNotice: string;
  /** Tells which words in the prompt have an effect. */
  readonly promptHint?: string;
  /** The result is partly transparent, and shown over the drawing. */
  readonly liesOverDrawing?: true;
}

const onlyLooks = '这个效果只看画面，提示词不影响结果';

/** Done by arithmetic on this machine. They invent nothing that isn't drawn. */
export const localWorkflows: readonly Workflow[] = [
  {
    id: 'clean-lines',
    name: '线稿整理',
    taskType: 1,
    realTimeDrawSupported: false,
    defaultPrompt: '干净线稿',
    denoise: 0.5,
    generationNotice: '正在描出线条，完成后可隐藏草稿图层',
    promptHint: onlyLooks,
  },
  {
    id: 'flat-colours',
    name: '色点铺色',
    taskType: 1,
    realTimeDrawSupported: true,
    defaultPrompt: '平涂',
    denoise: 0.5,
    generationNotice: '正在把色点铺满线稿',
    promptHint: onlyLooks,
    liesOverDrawing: true,
  },
  {
    id: 'img2img-final-v1',
    name: '氛围绘画',
    taskType: 1,
    realTimeDrawSupported: true,
    defaultPrompt: '黄昏',
    denoise: 0.6,
    generationNotice: '正在换上新的光线',
    promptHint: '可以写：清晨、黄昏、夜晚、雨天。其他词语不影响结果',
  },
  {
    id: 'manga',
    name: '漫画助手',
    taskType: 1,
    realTimeDrawSupported: true,
    defaultPrompt: '黑白网点',
    denoise: 0.5,
    generationNotice: '正在贴网点',
    promptHint: onlyLooks,
  },
  {
    id: 'repair',
    name: '局部修补',
    taskType: 2,
    realTimeDrawSupported: false,
    defaultPrompt: '用周围画面填补',
    denoise: 1,
    generationNotice: '正在用周围画面填补选区',
    promptHint: onlyLooks,
    liesOverDrawing: true,
  },
  {
    id: 'ref-dev',
    name: '参考图配色',
    taskType: 3,
    realTimeDrawSupported: false,
    defaultPrompt: '参考图的色调',
    denoise: 0.8,
    generationNotice: '本机只用已有的画面，缺少的部分留给你来画',
    promptHint: '写上“三视图”，会把画好的角色排成三视图。其他词语不影响结果',
  },
];
