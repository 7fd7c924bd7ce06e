// Where the person talks to Palvo. Begin with ChatPage; run/task.ts is what it talks to.
export { ChatPage } from "./ChatPage";
