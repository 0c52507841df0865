export function createOwnPosts() {
  return { mayAnswer: async () => undefined };
}
