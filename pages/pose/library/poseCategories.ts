/**
 * Lists the views and pose families for sorting poses, each with its Chinese label. The const
 * assertion keeps the values as literals, so union types can be derived from the lists.
 */
export const POSE_VIEWS = [
  { value: 'all', label: '全部' },
  { value: 'front', label: '正面' },
  { value: 'left', label: '左侧' },
  { value: 'right', label: '右侧' },
  { value: 'back', label: '背面' },
] as const;

/**
 * Has no entry for all, unlike the views.
 */
export const POSE_FAMILIES = [
  { value: 'stand', label: '站姿' },
  { value: 'walk', label: '行走' },
  { value: 'sit', label: '坐姿' },
  { value: 'squat', label: '蹲姿' },
  { value: 'lookback', label: '回眸' },
  { value: 'hands_on_hips', label: '叉腰' },
  { value: 'crossed_arms', label: '抱臂' },
  { value: 'hand_in_pocket', label: '插兜' },
  { value: 'hand_to_hair', label: '抚发' },
  { value: 'lean', label: '倚靠' },
  { value: 'jump', label: '跃动' },
  { value: 'stretch', label: '伸展' },
  { value: 'holding_bag', label: '持包' },
  { value: 'kneel', label: '跪姿' },
] as const;
