import { useState } from "react";
import { Field, FormSection, PropertyGrid } from "../kit/field.tsx";
import { Select } from "../kit/select/select.tsx";
import { TextAreaInput, TextInput } from "../kit/text-input.tsx";
import { Heading } from "./heading.tsx";

const METHODS = [
  { value: "password", label: "密码 Password" },
  { value: "key", label: "私钥 Private key" },
  { value: "keyboard", label: "键盘交互 Keyboard-interactive" },
  { value: "agent", label: "Agent", disabled: true },
];

export function Fields() {
  const [method, setMethod] = useState("password");
  return (
    <section>
      <Heading>Field</Heading>
      <PropertyGrid columns={1}>
        <Field label="名称" htmlFor="name" required>
          <TextInput id="name" defaultValue="web-01" />
        </Field>
        <Field label="端口" htmlFor="port" error="端口必须是 1 到 65535 之间的整数" errorId="port-error">
          <TextInput id="port" defaultValue="70000" invalid aria-invalid aria-describedby="port-error" />
        </Field>
        <Field label="密码" htmlFor="password" description="已加密保存">
          <TextInput id="password" type="password" placeholder="已保存，留空保持不变" />
        </Field>
        <Field label="代理" htmlFor="proxy">
          <TextInput id="proxy" defaultValue="127.0.0.1" disabled />
        </Field>
        <Field label="认证" htmlFor="method">
          <Select id="method" value={method} options={METHODS} onChange={setMethod} />
        </Field>
        <Field label="备注" htmlFor="note">
          <TextAreaInput id="note" />
        </Field>
      </PropertyGrid>
      <FormSection title="高级" description="少有人需要改动" layout="inline" />
    </section>
  );
}
